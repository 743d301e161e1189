import type { Page } from "playwright-core";
import { decryptFilm, inspectFilm } from "../local/media/inspectFilm";
import { openCountingTab } from "./support/countingTab";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openMeeting, openMeetingAsGuest, SMALL } from "./support/meetingPeople";
import { presentPanel } from "./support/presentPanel";
import { frameOnScreen } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { isCopyMarked } from "./support/shownFrames";
import { signIn } from "./support/signIn";

const MEETING = "sealed";
const PRESENTER = "iris@example.com";

/** Protected video can't be read by the page, but is on the screen. */
async function seesCounting(viewer: Page): Promise<void> {
  const seen = new Set<number>();
  const read = async () => seen.add(await frameOnScreen(viewer)).size > 3;
  await until("the viewer sees the tab counting", read, { everyMs: 300 });
}

async function play(harness: Harness): Promise<void> {
  const page = await openMeeting(harness, PRESENTER, MEETING, { capture: { tab: "Counting" } });
  await openCountingTab(page.context(), "Counting");
  const panel = presentPanel(page);
  const noel = await openMeeting(harness, "noel@example.com", MEETING, SMALL);
  const statusOf = async (viewer: Page, url: string) => (await viewer.request.get(url)).status();

  harness.step("with DRM on, a refused offer ends the start: nothing is shared unprotected");
  await panel.open();
  await panel.switchProtection("DRM", true);
  await panel.pickScreen();
  await harness.screenshot(page, "ready");
  await harness.control.fail({ path: "/mediamtx/*", method: "POST", status: 400 });
  await panel.press("Start presenting");
  await page.getByText("Buffered screenshare failed").waitFor();
  await panel.isIdle();
  await harness.untilSeatIsFree();
  // The tab that was picked waits for the next press.
  await panel.panel.getByText("Browser tab").waitFor();

  harness.step("a viewer sees the protected share");
  await panel.start();
  await seesCounting(noel);
  await harness.screenshot(page, "live");

  harness.step("the desktop window sends its user to a browser");
  const desktop = await harness.desktop({ headless: true });
  const desktopPage = await desktop.page();
  await signIn(harness, desktopPage.context(), "mara@example.com");
  await desktopPage.goto(`${harness.origin}/web/meeting/${MEETING}`);
  await desktopPage.getByText("Watch this protected screenshare in your browser").waitFor();
  await desktop.stop();

  harness.step("what the viewer downloads holds no frame of it, and the clear URLs are refused");
  // A segment's first part can be decoded by itself. Parts are gone after some seconds.
  const { part, film } = await until("a part", async () => {
    const part = (await noel.waitForResponse(/\/drm-hls\/.*video_\d+_0/)).url();
    const urls = [new URL("video_init.mp4", part).href, part];
    const responses = await Promise.all(urls.map((url) => noel.request.get(url)));
    if (responses.some((response) => !response.ok())) return undefined;
    return { part, film: await Promise.all(responses.map((response) => response.body())) };
  });
  await assert.rejects(inspectFilm(film));
  const [{ streamId = "" } = {}] = await harness.control.listSeats();
  const key = await harness.control.contentKeyOf(PRESENTER, streamId);
  const { frames } = await inspectFilm([await decryptFilm(film, key ?? "")]);
  assert.ok(frames.length > 0, "with the key it is video");
  assert.equal(await statusOf(noel, part.replace("/drm-hls/", "/hls/")), 404);
  const playlist = new URL("index.m3u8", part).href;
  const stranger = await harness.person();
  assert.equal((await stranger.request.get(playlist)).status(), 403);
  const offer = playlist.replace("/drm-hls/", "/whip/").replace("index.m3u8", "whip?whip_token=guessed");
  const answer = await stranger.request.post(offer, {
    headers: { "content-type": "application/sdp" },
    data: "v=0",
  });
  assert.equal(answer.status(), 403);
  await panel.stop();
  assert.equal(await statusOf(noel, playlist), 404);

  harness.step("with the forensic watermark each viewer gets their own copy, and a guest none");
  await panel.switchProtection("DRM", false);
  await panel.switchProtection("Forensic watermark", true);
  await panel.pickScreen();
  await panel.start();
  const mara = await openMeeting(harness, "mara@example.com", MEETING);
  const guest = await openMeetingAsGuest(harness, "Robin", MEETING);
  await Promise.all([noel, mara].map(seesCounting));
  await guest.getByText("requires signing in").waitFor();
  assert.ok(await isCopyMarked(noel, { own: "Noel", other: "Mara" }), "Noel's name stands in his copy");
  assert.ok(await isCopyMarked(mara, { own: "Mara", other: "Noel" }), "Mara's name stands in hers");
  await harness.screenshot(noel, "marked-noel");
  await harness.screenshot(mara, "marked-mara");
}

export default scenario("protected-share", play, { limitMs: 600_000 });
