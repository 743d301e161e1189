/*
 * Builds the pages twice, serves them from a deployed site and uses that site as people would. It
 * first checks answers and caching by path, then a tab presented through a relay, files that are
 * uploaded and converted, the change to a new build in the middle of a meeting, and a desktop
 * presenter. The order matters: the count of FFmpeg downloads is expected to be nought after the
 * tab and one after the files, and the second build is released only while a film is playing.
 * Refusals that the site gathers on the way are checked last.
 */
import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { projectRoot } from "../local/build/webBuild";
import { PRORES, writeTestFilm } from "../local/media/testFilm";
import { chooseSetting } from "./support/chooseSetting";
import { openCountingTab, seesCounting } from "./support/countingTab";
import { deploySite } from "./support/deployedSite";
import { assert, until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { presentPanel } from "./support/presentPanel";
import { expectRestingFrame, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { signInWithCode } from "./support/signIn";
import { openVirtualDisplay } from "./support/virtualDisplay";

const MEETING = "review";
const PRESENTER = "mara@example.com";
const VIEWER = "noel@example.com";
const DESKTOP_PRESENTER = "iris@example.com";
/** More than one FFmpeg instance serves. */
const FILM_SECONDS = 110;

const RELAY = { urls: ["turn:127.0.0.1:9?transport=udp"], username: "one", credential: "secret" };

/** Runs in the page: keeps the servers that each new connection may use. */
function keepIceServers(): void {
  const kept: (RTCIceServer[] | undefined)[] = [];
  const Connection = globalThis.RTCPeerConnection;
  globalThis.RTCPeerConnection = class extends Connection {
    constructor(configuration?: RTCConfiguration) {
      super(configuration);
      // One without a configuration only asks the browser what it can do.
      if (configuration) kept.push(configuration.iceServers);
    }
  };
  Object.assign(globalThis, { keptIceServers: kept });
}

const iceServersOf = (page: Page) =>
  page.evaluate(() => (globalThis as unknown as { keptIceServers: RTCIceServer[][] }).keptIceServers);

/** `npm run build`, without the settings that this process has for the local service. */
async function buildPages(buildId: string): Promise<string> {
  // Settings with the VITE_ prefix are dropped from the environment, since the build would
  // otherwise take up those of this process.
  const own = Object.entries(process.env).filter(([name]) => !name.startsWith("VITE_"));
  const { stdout } = await promisify(execFile)(process.execPath, ["--import", "tsx", "tools/build.ts"], {
    cwd: projectRoot,
    env: { ...Object.fromEntries(own), BUILD_ID: buildId },
  });
  // The folder is read from the line that the build tool prints. Without that line the scenario
  // fails and shows the tool's whole output.
  const [, folder] = /^The pages to serve: (.+)$/m.exec(stdout) ?? [];
  return folder ?? assert.fail(stdout);
}

export default scenario("deployment", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const [first, next, film, master, reel] = await Promise.all([
    buildPages("first"),
    buildPages("next"),
    writeTestFilm(join(folder, "film.mp4"), { seconds: FILM_SECONDS }),
    writeTestFilm(join(folder, "master.mov"), { firstNumber: 5000, video: PRORES, audio: "-c:a pcm_s16le" }),
    writeTestFilm(join(folder, "reel.mp4"), { seconds: 90 }),
  ]);
  const site = await deploySite(harness);
  await site.release(first);
  // Counts GET requests only, so the HEAD request for the same file in the first step does not
  // disturb the later counts.
  const coreDownloads = async () => (await site.requests("GET /ffmpeg/ffmpeg-core.wasm")).length;

  harness.step("each path gets its answer, and is kept as long as it may be");
  // The name of a built script is not known beforehand, so it is taken from the served start page.
  // If none is found, the path is empty, the start page answers, and the expected script type does
  // not match.
  const [script = ""] = /\/assets\/[^"]+\.js/.exec(await (await fetch(harness.origin)).text()) ?? [];
  // A null in the last column means that no cache-control header may be sent. A meeting's path is
  // answered with a page, but a missing file below /assets or /ffmpeg must be a 404: a page sent
  // with status 200 in its place would be taken for a script.
  for (const [path, status, type, caching] of [
    ["/web/meeting/any", 200, "text/html", "no-cache"],
    ["/version.json", 200, "application/json", "no-cache"],
    [script, 200, "application/javascript", "public, max-age=31536000, immutable"],
    ["/ffmpeg/ffmpeg-core.wasm", 200, "application/wasm", "no-cache"],
    ["/assets/gone.js", 404, "text/html", null],
    ["/ffmpeg/gone.js", 404, "text/html", null],
    ["/platforms/latest/win/gone.exe", 404, "text/html", null],
    ["/api/v1/users/me", 401, "application/json; charset=utf-8", "no-store"],
    ["/dam/gone/segment_0.m4s", 403, "application/json; charset=utf-8", null],
  ] as const) {
    const { status: given, headers } = await fetch(harness.origin + path, { method: "HEAD" });
    const answer = [path, given, headers.get("content-type"), headers.get("cache-control")];
    assert.deepEqual(answer, [path, status, type, caching]);
  }

  harness.step("many requests of viewers share a few connections");
  // The requests go one after another, so a server that keeps its upstream connections open needs
  // few. One that opened a connection for each would have closed about a hundred.
  for (let count = 0; count < 100; count++) await fetch(`${harness.origin}/mediamtx/gone/part.mp4`);
  assert.ok((await site.closedConnections()) < 20, "nginx opens a connection for each request");

  harness.step("Mara signs in and presents a tab");
  await control.addRelay(RELAY);
  const mara = await harness.person({ capture: { tab: "Counting" } });
  const presenter = await mara.newPage();
  await presenter.goto("/");
  await signInWithCode(harness, presenter, PRESENTER);
  // It opens a URL of another scheme in a frame.
  await presenter.getByRole("button", { name: "Launch the app" }).click();
  await presenter.goto(`/web/meeting/${MEETING}`);
  // The viewer presents nothing, but near the end this page opens the presenting panel too.
  await control.setPermissions(MEETING, VIEWER, { canPresent: true });
  const viewer = await openMeeting(harness, VIEWER, MEETING);
  // Both pages are prepared after their last navigation and before the sharing starts, so the
  // connections that carry the tab are noted.
  await Promise.all([presenter.evaluate(keepIceServers), viewer.evaluate(keepIceServers)]);
  const counting = await openCountingTab(mara, "Counting");
  const panel = presentPanel(presenter);
  const bar = playbackBar(presenter);
  await panel.open();
  await panel.pickScreen();
  await panel.start();
  await seesCounting(viewer);
  for (const page of [presenter, viewer]) {
    // The list must not be empty, or the loop below would pass without having compared anything.
    const servers = await iceServersOf(page);
    assert.ok(servers.length > 0);
    for (const given of servers) assert.deepEqual(given, [RELAY], "the service's relay is not used");
  }
  await panel.stop();
  await counting.close();
  assert.equal(await coreDownloads(), 0, "FFmpeg was loaded for a tab");

  const setBuffering = async (mode: string) => {
    // The panel is opened again after the setting is chosen, because adding a file and choosing
    // its row both need it open.
    await chooseSetting(presenter, /^Buffer files/, mode);
    await panel.open();
  };
  const present = async (name: string) => {
    await panel.row(name).click();
    await panel.start();
  };

  harness.step("she presents a file while it uploads; that and a conversion download FFmpeg once");
  await setBuffering("Buffer with S3");
  await panel.addFiles(film, master);
  await present("film.mp4");
  await bar.play();
  await untilPlaying({ viewer });
  await until(
    "both uploads are whole",
    async () => (await control.listLocalFiles(PRESENTER)).filter(({ isPrepared }) => isPrepared).length === 2,
    {
      withinMs: 180_000,
    },
  );
  // One download has to do for both files, although the long film takes several instances and the
  // master is a conversion.
  assert.equal(await coreDownloads(), 1);
  await panel.open();
  await panel.stop();
  await present("master.mov");
  await expectRestingFrame({ viewer }, 5000);
  await panel.open();
  await panel.stop();

  harness.step(
    "a new build is deployed while she presents a channel: an idle page takes it, a meeting goes on",
  );
  await setBuffering("Buffer without caching");
  await panel.addFiles(reel);
  await present("reel.mp4");
  await bar.play();
  await untilPlaying({ viewer });
  // This page is loaded before the second build is released, so it runs the first one and has
  // something to replace.
  const idle = await mara.newPage();
  await idle.goto("/workspaces/me");
  await idle.getByRole("button", { name: "Launch the app" }).waitFor();
  await site.release(next);
  // The first script tag with a source serves as the mark of a build: it differs between two
  // builds and can be read without knowing either name.
  const buildOf = (page: Page) => page.evaluate(() => document.querySelector("script[src]")?.outerHTML);
  const former = await buildOf(viewer);
  const look = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event("online")));
  // The wait for the load event is set up before the page is nudged; the other way round, a quick
  // reload could be missed.
  await Promise.all([idle.waitForEvent("load"), look(idle)]);
  assert.notEqual(await buildOf(idle), former);
  // The same nudge must not reload a page that is in a meeting. It offers the new version, keeps
  // playing, and loads it only on the click.
  await look(viewer);
  await viewer.getByText("A new version of Tessavon is available").waitFor();
  // A part that this page has not needed before.
  await presentPanel(viewer).open();
  await untilPlaying({ viewer });
  await Promise.all([viewer.waitForEvent("load"), viewer.getByText("Click here to reload.").click()]);
  assert.notEqual(await buildOf(viewer), former);
  await untilPlaying({ viewer });

  harness.step("Iris presents a window from the desktop application");
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", reel);
  const desktop = await harness.desktop({ headless: true, env: { DISPLAY: display.name } });
  const desktopPage = await desktop.page();
  await signInWithCode(harness, desktopPage, DESKTOP_PRESENTER);
  await desktopPage.getByRole("button", { name: "Accept" }).waitFor();
  const console = await openConsole(harness, desktopPage);
  await console.pick("Reel 3");
  await console.start();

  // Compared at the very end, so that a refusal during any of the steps above counts.
  assert.deepEqual([...site.refusals], []);
});
