import type { Page } from "playwright-core";
import { renderSampleVideo, SAMPLE_VIDEOS } from "../local/service/presenters/sampleVideos";
import { assert, until } from "./support/expect";
import { openFirefox, openMeetingInFirefox } from "./support/firefox";
import { openMeeting, openMeetingAsGuest, SMALL } from "./support/meetingPeople";
import { playbackBar } from "./support/playbackBar";
import { recordAfter } from "./support/recordAfter";
import {
  expectRestingFrame,
  frameOfRecord,
  frameOnScreen,
  restingFrame,
  secondsApart,
  untilPlaying,
  type Viewer,
} from "./support/restingFrame";
import { scenario } from "./support/scenario";

const MEETING = "review";
const CLOCK_ERROR_MS = 30_000;

/** Each rate gets every check of the frame arithmetic. Joining costs seconds, so the rates share it out. */
const RATES = [
  { rate: "23.976", holdBy: "mouse", joins: "while paused" },
  { rate: "25", holdBy: "keyboard", joins: "after the end" },
  { rate: "29.97", holdBy: "mouse", joins: "while playing" },
  { rate: "60", holdBy: "keyboard", joins: "in the last half second" },
] as const;

export default scenario("same-frame", async (harness) => {
  const { control } = harness;
  harness.step("an admin, a viewer 30 s ahead, a guest 30 s behind and a viewer in Firefox join");
  // The first to join is the admin.
  const [admin, firefoxTab] = await Promise.all([
    openMeeting(harness, "noel@example.com", MEETING),
    openFirefox(harness),
    ...Object.values(SAMPLE_VIDEOS).map(renderSampleVideo),
  ]);
  const [ahead, guest, firefox] = await Promise.all([
    openMeeting(harness, "iris@example.com", MEETING, { ...SMALL, clockOffsetMs: CLOCK_ERROR_MS }),
    openMeetingAsGuest(harness, "Kim", MEETING, { ...SMALL, clockOffsetMs: -CLOCK_ERROR_MS }),
    openMeetingInFirefox(harness, "mara@example.com", MEETING, firefoxTab),
  ]);
  await guest.getByRole("button", { name: "OK" }).click();
  await firefox.setViewportSize(SMALL.viewport);
  const everybody: Record<string, Viewer> = { admin, ahead, guest, firefox };
  const bar = playbackBar(admin);
  let roomId = "";

  const records = () => control.listPlaybackRecords(roomId);

  /** Somebody joins late and somebody reloads. Afterwards, all must rest on the frame that `settle` returns. */
  async function joinLate(
    when: string,
    settle: (viewers: Record<string, Viewer>) => Promise<number> | number,
  ) {
    harness.step(`  a late joiner and a reload ${when}`);
    const [latecomer] = await Promise.all([
      openMeeting(harness, "tess@harbour.example", MEETING, SMALL),
      ahead.reload(),
    ]);
    const viewers = { ...everybody, latecomer };
    await expectRestingFrame(viewers, await settle(viewers));
    await latecomer.context().close();
  }

  for (const { rate, holdBy, joins } of RATES) {
    const video = SAMPLE_VIDEOS[rate];
    const { fps, framesPerSegment, frameCount, duration } = video;
    const frameAt = (seconds: number) => Math.floor(seconds * fps + 0.01);
    const step = async (direction: "forward" | "backward", count: number, frame: number) => {
      await bar.step(direction, count);
      await expectRestingFrame(everybody, frame);
    };

    harness.step(`${rate} fps: steps before anything has played`);
    roomId = await control.presentSample(MEETING, rate);
    await expectRestingFrame(everybody, 0);
    await step("forward", 1, 1);
    await step("forward", 10, 11);
    await step("backward", 1, 10);

    harness.step("  a jump to a place that isn't loaded, and steps over a segment's edge");
    const edge = 14 * framesPerSegment;
    const beforeEdge = Math.floor((edge / fps - 0.05) * 10) / 10;
    await bar.seek(beforeEdge);
    await expectRestingFrame(everybody, frameAt(beforeEdge));
    await step("forward", 10, frameAt(beforeEdge) + 10);
    await step("backward", frameAt(beforeEdge) + 10 - edge, edge);
    await step("backward", 1, edge - 1);

    harness.step(`  the pause button is held, by ${holdBy}`);
    await bar.play();
    await untilPlaying(everybody, (frame) => frame > edge + fps / 2);
    const held = await bar.holdPause(holdBy);
    await expectRestingFrame(everybody, held);
    // A browser presents a frame later than its element reports it.
    await Promise.all(
      Object.entries(everybody).map(([name, viewer]) =>
        until(
          `the screen of ${name} shows frame ${held}`,
          async () => (await frameOnScreen(viewer)) === held,
        ),
      ),
    );
    await step("backward", 1, held - 1);
    if (joins === "while paused") await joinLate(joins, () => held - 1);

    harness.step("  a pause right after a jump while playing");
    await bar.play();
    await untilPlaying({ admin });
    const paused = await recordAfter(records, async () => {
      await bar.seek(2);
      await bar.pause();
    });
    assert.ok(
      paused.anchorPos >= 2 && paused.anchorPos < 28,
      `paused after the jump, at ${paused.anchorPos} s`,
    );
    await expectRestingFrame(everybody, frameOfRecord(paused, video));
    if (joins === "while playing") {
      await bar.play();
      await joinLate(joins, async (viewers) => {
        await untilPlaying(viewers);
        return bar.holdPause();
      });
    }

    harness.step("  the end");
    const nearEnd = Math.floor((duration - 0.5) * 10) / 10;
    await bar.seek(nearEnd);
    await expectRestingFrame(everybody, frameAt(nearEnd));
    await recordAfter(records, bar.play, ({ state }) => state === "ended");
    await expectRestingFrame(everybody, frameCount - 1);
    if (joins === "after the end") await joinLate(joins, () => frameCount - 1);
    await step("backward", 10, frameCount - 11);
    if (joins === "in the last half second") await joinLate(joins, () => frameCount - 11);
  }

  harness.step("with the loop on, all go round");
  const video = SAMPLE_VIDEOS["60"];
  await bar.setLoop(true);
  await bar.play();
  await untilPlaying(everybody, (frame) => frame < video.frameCount / 2);
  const [stopped] = await Promise.all([
    recordAfter(records, bar.pause),
    // A pill stays for a few seconds only.
    guest.getByTestId("reaction-pill").getByText("Noel Akers paused").last().waitFor(),
  ]);
  await expectRestingFrame(everybody, frameOfRecord(stopped, video));

  harness.step("the seek bar previews, seeks under a resting drag, and takes the keyboard");
  await bar.hoverAt(10);
  await admin.getByRole("img", { name: "preview" }).waitFor();
  await harness.screenshot(admin, "controls");
  await bar.grabAt(10);
  await bar.hoverAt(45);
  await expectRestingFrame(everybody, 45 * video.fps);
  await admin.mouse.up();
  await admin.keyboard.press("Home");
  await expectRestingFrame(everybody, 0);

  harness.step("a viewer's controls are read-only, and a guest has no buttons");
  await expectReadOnly(ahead, guest);

  harness.step("two who steer search the last frames of a shot of three seconds, and loop it");
  await control.setPermissions(MEETING, "iris@example.com", { permissionRole: "admin" });
  const promotion = ahead.getByRole("dialog", { name: "You are now an admin" });
  await promotion.getByRole("button", { name: "OK" }).click();
  await promotion.waitFor({ state: "detached" });
  const secondBar = playbackBar(ahead);
  const shot = SAMPLE_VIDEOS["24"];
  await control.presentSample(MEETING, "24");
  // The film before rests on its first frame, too.
  await admin.getByText("/ 00:03").waitFor({ state: "attached" });
  await expectRestingFrame(everybody, 0);
  await bar.seek(2.8);
  await expectRestingFrame(everybody, Math.floor(2.8 * shot.fps));
  await secondBar.step("forward", 10);
  await expectRestingFrame(everybody, shot.frameCount - 1);
  await recordAfter(records, bar.play, ({ state, anchorPos }) => state === "playing" && anchorPos === 0);
  await expectRestingFrame(everybody, shot.frameCount - 1);
  await secondBar.step("backward", 2);
  await expectRestingFrame(everybody, shot.frameCount - 3);
  await secondBar.setLoop(true);
  const rounds = await Promise.all([admin, ahead].map((page) => page.evaluateHandle(watchRounds)));
  await bar.play();
  await untilPlaying({ guest }, (frame) => frame > shot.fps);
  await guest.evaluate(fallBehind);
  for (const watched of rounds) {
    await until("it has gone round four times", async () => (await watched.jsonValue()).starts >= 4);
    const { skips } = await watched.jsonValue();
    assert.deepEqual(skips, [], "everybody sees all of it in each round");
  }
  await until(
    "whoever fell behind is in step again",
    async () => (await secondsApart(Object.values(everybody), shot)) < 1 / 3,
  );
  const heldFrame = await secondBar.holdPause();
  await expectRestingFrame(everybody, heldFrame);

  harness.step("in a browser that can't decrypt the film, one of them steers it without a picture");
  await control.patchWatchAnswers({ drmConfig: { hardwareDrm: true } });
  await ahead.reload();
  await ahead.getByText("To view this protected presentation").waitFor();
  const { ahead: _blind, ...others } = everybody;
  // The film may rest right here, and a press on the seek bar's thumb is no seek.
  await secondBar.seek(2);
  await secondBar.seek(1);
  await expectRestingFrame(others, shot.fps);
  await secondBar.step("forward", 5);
  await expectRestingFrame(others, shot.fps + 5);
  await secondBar.step("backward");
  await expectRestingFrame(others, shot.fps + 4);
  await secondBar.play();
  await untilPlaying(others);
  await secondBar.pause();
  await restingFrame(admin);
  await harness.screenshot(ahead, "without-picture");

  harness.step("the presenter stops");
  await control.stopSample();
  await admin.getByText("No active presentations").waitFor();
});

async function expectReadOnly(viewer: Page, guest: Page): Promise<void> {
  const viewersBar = playbackBar(viewer);
  await viewer.locator("[role=slider][data-disabled]").waitFor();
  assert.ok(await viewersBar.button("Play").isDisabled());
  await guest.getByText("/ 01:00").waitFor({ state: "attached" });
  assert.equal(await playbackBar(guest).button("Play").count(), 0);
}

function fallBehind() {
  const video = document.querySelector("video");
  if (video) video.currentTime -= 1;
}

/** Counts how often the stage's video starts over, and notes what moves it ahead or changes its speed. */
function watchRounds() {
  const video = document.querySelector("video");
  const rounds = { starts: 0, skips: [] as string[] };
  let position = video?.currentTime ?? 0;
  video?.addEventListener("timeupdate", () => {
    position = video.currentTime;
  });
  video?.addEventListener("seeking", () => {
    if (video.currentTime === 0) rounds.starts += 1;
    else if (video.currentTime > position + 0.1) rounds.skips.push(`${position} to ${video.currentTime}`);
  });
  video?.addEventListener("ratechange", () => rounds.skips.push(`${video.playbackRate} times the speed`));
  return rounds;
}
