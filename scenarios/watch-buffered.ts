import type { Page } from "playwright-core";
import { assert, until } from "./support/expect";
import { median } from "./support/median";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { followSafariRules, SAFARI, setAutoplayRule } from "./support/safariRules";
import { scenario } from "./support/scenario";
import { installClockReader, openBareSharer, readBeepDelays } from "./support/sharedClock";
import { seesMovingVideo } from "./support/shownFrames";
import { unmute } from "./support/stagePixels";

const MEETING = "buffered";
const ADMIN = "noel@example.com";
const PRESENTER = "iris@example.com";
const VIEWER = "mara@example.com";
const MAX_BEEP_DELAY_MS = 500;
/** Small, because everybody's encoders and decoders share this machine. */
const SIZE = { width: 640, height: 360 };

async function hearsBeepsInStep(page: Page): Promise<void> {
  const delays = await readBeepDelays(page, 5);
  assert.ok(
    Math.abs(median(delays)) < MAX_BEEP_DELAY_MS,
    `beeps come ${delays.map(Math.round)} ms after their frames`,
  );
}

/** Whether the video has run out of what it plays. */
async function hasStopped(): Promise<boolean> {
  const video = document.querySelector("video");
  return video !== null && !video.paused && video.readyState < HTMLMediaElement.HAVE_FUTURE_DATA;
}

const hasFileOf = (rate: string) =>
  document.querySelector("video")?.dataset.frameRate?.startsWith(rate) === true;

const isMuted = (page: Page) => page.evaluate(() => document.querySelector("video")?.muted);

/** What needs a gesture for its sound starts without it, and the button stays on the picture to say so. */
async function playsUntilClickSilently(page: Page): Promise<void> {
  await page.locator("[data-stays]").getByRole("button", { name: "Unmute" }).waitFor();
  await seesMovingVideo(page);
  assert.equal(await isMuted(page), true);
  await page.mouse.click(600, 400);
  await until("the click brings the sound back", async () => !(await isMuted(page)));
  await seesMovingVideo(page);
  assert.equal(await isMuted(page), false);
}

async function losesSoundWithHeadphones(page: Page): Promise<void> {
  await page.evaluate(() => document.querySelector("video")?.pause());
  await seesMovingVideo(page);
  assert.equal(await isMuted(page), true);
  await unmute(page);
}

export default scenario("watch-buffered", async (harness) => {
  const { control } = harness;
  await attendMeeting(harness, ADMIN, MEETING);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const sharer = await openBareSharer(harness, PRESENTER, MEETING);
  const viewer = await openMeeting(harness, VIEWER, MEETING, { userAgent: SAFARI });
  await viewer.context().addInitScript(installClockReader);
  await followSafariRules(viewer);
  const presentFile = async (rate: "25" | "29.97") => {
    await control.presentSample(MEETING, rate);
    await control.controlSample({ action: "play" });
  };

  harness.step("a screen is shared through the buffer; the meeting sees and hears it");
  await sharer.share({}, SIZE);
  await seesMovingVideo(viewer);
  await unmute(viewer);
  await hearsBeepsInStep(viewer);
  await harness.screenshot(viewer, "watching");

  harness.step("the viewer's connection dies silently, and the video comes back");
  await control.setPlaybackFault(VIEWER, { loseSegments: 1 });
  await until("the video stands still", () => viewer.evaluate(hasStopped));
  await seesMovingVideo(viewer);

  harness.step("headphones are taken out, which pauses the share: it goes on without its sound");
  await losesSoundWithHeadphones(viewer);

  harness.step("the media server hangs up on the presenter, who shares anew");
  await control.cutScreenshare(PRESENTER);
  await viewer.getByText(/No active presentations|Loading remote stream/).waitFor();
  await harness.screenshot(viewer, "cut-off");
  const { seat } = await sharer.share({}, SIZE);
  await playsUntilClickSilently(viewer);

  harness.step("both audio bridges play the beep in step with its frame");
  await attendMeeting(harness, VIEWER, MEETING);
  const manifest = `/mediamtx/us-east-1/127.0.0.1/hls/${seat.stream_id}/index.m3u8`;
  for (const bridge of ["segments", "clear"]) {
    await viewer.goto(
      `/scenarios/audio-bridges/?${new URLSearchParams({ manifest, bridge, meeting: MEETING })}`,
    );
    await seesMovingVideo(viewer);
    await hearsBeepsInStep(viewer);
  }
  await sharer.stop();

  harness.step("three files in a row: the sound stays on");
  await presentFile("25");
  await viewer.goto(`/web/meeting/${MEETING}`);
  await seesMovingVideo(viewer);
  await unmute(viewer);
  for (const rate of ["29.97", "25"] as const) {
    await presentFile(rate);
    await until("the next file is there", () => viewer.evaluate(hasFileOf, rate));
    await seesMovingVideo(viewer);
    assert.equal(await isMuted(viewer), false);
  }

  harness.step("headphones are taken out, which pauses the film: it goes on without its sound");
  await losesSoundWithHeadphones(viewer);

  harness.step("a browser that starts nothing by itself: the next presentation asks for a tap");
  await setAutoplayRule(viewer, "nothing");
  await control.stopSample();
  await presentFile("29.97");
  const cover = viewer.getByRole("button", { name: "Tap to play video" });
  await cover.waitFor();
  await harness.screenshot(viewer, "tap-to-play");
  await cover.click();
  await cover.waitFor({ state: "detached" });
  await seesMovingVideo(viewer);
});
