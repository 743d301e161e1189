import type { Page } from "playwright-core";
import { assert, until } from "./support/expect";
import { median } from "./support/median";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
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

export default scenario("watch-buffered", async (harness) => {
  const { control } = harness;
  await attendMeeting(harness, ADMIN, MEETING);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const sharer = await openBareSharer(harness, PRESENTER, MEETING);
  const viewer = await openMeeting(harness, VIEWER, MEETING);
  await viewer.context().addInitScript(installClockReader);
  await viewer.evaluate(installClockReader);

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

  harness.step("the media server hangs up on the presenter, who shares anew");
  await control.cutScreenshare(PRESENTER);
  await viewer.getByText(/No active presentations|Loading remote stream/).waitFor();
  await harness.screenshot(viewer, "cut-off");
  const { seat } = await sharer.share({}, SIZE);
  await seesMovingVideo(viewer);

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
});
