import assert from "node:assert/strict";
import { CHUNK_MODULES_FILE } from "../local/build/webBuild";
import { until } from "./support/expect";
import { openMeetingAsGuest } from "./support/meetingPeople";
import { openRemotePresenter } from "./support/remotePresenter";
import { scenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";
import { signIn } from "./support/signIn";

const MEETING = "dailies";

/** What only presenters, members and other kinds of streams need. The portal's tabs are a list of routes. */
const NOT_FOR_VIEWERS =
  /^web\/(presenter|sources|ingest|publishing|scene3d|workspace(?!\/portalTabs)|updates|settings)\/|^node_modules\/(hls\.js|@ffmpeg|three|@sparkjsdev|recharts|@zoom|@microsoft|@googleworkspace)\//;

/** What comes after the first picture, beside all that. */
const NOT_FOR_THE_PICTURE =
  /^web\/(shell\/(?!entry)|signin|meeting\/(toolbar|strip|playbackBar|participants\/panel|annotations|stage\/file|stage\/scene)|playback\/player)\/|^node_modules\/(react-router|@radix-ui|radix-ui|mixpanel-browser)\//;

interface StageNote {
  atMs: number;
  hasPicture: boolean;
  hasText: boolean;
}

/** Runs in the page. Notes with each of its frames what can be seen of the presentation. */
function noteStage(): void {
  const notes: StageNote[] = [];
  Object.assign(window, { notes });
  const isSeen = (element: Element | null | undefined) =>
    element?.checkVisibility({ opacityProperty: true, visibilityProperty: true }) === true;
  const look = () => {
    const video = document.querySelector("video");
    const text = document.querySelector("[data-wm-text]");
    const isCovered = isSeen(document.getElementById("boot-loader"));
    notes.push({
      atMs: Math.round(performance.now()),
      hasPicture: isSeen(video) && !isCovered && (video?.videoWidth ?? 0) > 0,
      hasText: isSeen(text) && text !== null && getComputedStyle(text).color !== "rgba(0, 0, 0, 0)",
    });
    requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

export default scenario("viewer-load", async (harness) => {
  const presenter = await openRemotePresenter(harness, "iris@example.com", MEETING);
  await presenter.start();
  const response = await fetch(`${harness.origin}/${CHUNK_MODULES_FILE}`);
  const modulesOf = new Map(Object.entries((await response.json()) as Record<string, string[]>));

  harness.step("a guest watches a live presentation");
  const viewer = await openMeetingAsGuest(harness, "Rosa", MEETING);
  await seesMovingVideo(viewer);
  const readPaths = () =>
    viewer.evaluate(() =>
      performance.getEntriesByType("resource").map(({ name }) => new URL(name).pathname.slice(1)),
    );
  // What waits for the first frame is loaded after it.
  let paths: string[] = [];
  await until(
    "the page has loaded everything",
    async () => {
      const former = paths.length;
      paths = await readPaths();
      return paths.length === former;
    },
    { everyMs: 2000 },
  );
  const scripts = paths.filter((path) => modulesOf.has(path));
  assert.ok(scripts.length > 5, `the page reports its scripts: ${paths.join(", ")}`);
  const modulesIn = (paths: string[], unwanted: RegExp) =>
    paths.flatMap((script) =>
      (modulesOf.get(script) ?? [])
        .filter((module) => unwanted.test(module))
        .map((module) => `${script}: ${module}`),
    );
  assert.deepEqual(modulesIn(scripts, NOT_FOR_VIEWERS), []);
  const entryPage = await (await fetch(`${harness.origin}/web/meeting/${MEETING}`)).text();
  const [, ahead = "[]"] = /surface === "web" \? (\[.*?\])/.exec(entryPage) ?? [];
  const firstScripts = (JSON.parse(ahead) as string[]).map((path) => path.slice(1));
  assert.ok(firstScripts.length > 2, "the entry page preloads what connects to the meeting");
  assert.deepEqual(modulesIn(firstScripts, NOT_FOR_THE_PICTURE), []);

  harness.step("a member follows the link: from its first frame on, the picture stays, and under its text");
  presenter.showWatermark("Harbour cut 7");
  const person = await harness.person();
  await signIn(harness, person, "noel@example.com");
  const page = await person.newPage();
  await page.addInitScript(noteStage);
  await page.goto(`/web/meeting/${MEETING}`);
  await page.getByRole("button", { name: "Account" }).waitFor();
  await seesMovingVideo(page);
  const notes = await page.evaluate(() => (window as unknown as { notes: StageNote[] }).notes);
  const first = notes.findIndex(({ hasPicture }) => hasPicture);
  assert.ok(first >= 0);
  const wrong = notes.slice(first).filter(({ hasPicture, hasText }) => !hasPicture || !hasText);
  assert.deepEqual(wrong, []);
});
