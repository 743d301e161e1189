import { copyFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Page } from "playwright-core";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import { openMeeting, SMALL } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame, untilPlaying, untilProtectedFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "mara@example.com";
const ADMIN = "noel@example.com";
const VIEWER = "iris@example.com";
const MEETING = "dailies";
const FPS = 25;
const REEL_SECONDS = 24;
/** Encoded into five segments of two seconds. */
const SILENT_SECONDS = 9.4;

export default scenario("channel-files", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const display = await openVirtualDisplay(harness);
  const film = (name: string, seconds: number) => writeTestFilm(join(folder, name), { seconds });
  const silent = await writeTestFilm(join(folder, "silent.mov"), {
    seconds: SILENT_SECONDS,
    audio: false,
    video: "-c:v libx264 -preset veryfast -g 25 -sc_threshold 0 -pix_fmt yuv422p10le",
  });
  const [reel, short, first, second, third, fourth, fifth] = await Promise.all([
    film("reel.mp4", REEL_SECONDS),
    film("short.mp4", 1),
    film("take-1.mp4", 10),
    film("take-2.mp4", 10),
    film("take-3.mp4", 10),
    film("take-4.mp4", 10),
    film("take-5.mp4", 10),
  ]);
  const [desktop, admin] = await Promise.all([
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    openMeeting(harness, ADMIN, MEETING),
  ]);
  // The first one in the meeting is its admin.
  const viewer = await openMeeting(harness, VIEWER, MEETING, SMALL);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await openMeeting(harness, PRESENTER, MEETING, SMALL);
  const page = await desktop.page();
  const console = await openConsole(harness, page, PRESENTER);
  const { button, fileRow, hears } = console;
  const bar = playbackBar(admin);
  const viewers = { admin, viewer };
  const listChannels = () => control.listChannels(PRESENTER);
  const hold = (segments: string) =>
    control.failBucket({ key: `stream(${segments})\\.`, action: "hold", times: "always" });
  /** Also one that can't be chosen, and so is no button. */
  const row = (path: string) => page.locator("[class~='group/row']", { hasText: basename(path) });
  const isReady = (path: string) =>
    fileRow(path)
      .filter({ hasText: /^(?!.*Buffering).*Ready/ })
      .waitFor();
  const remove = async (path: string) => {
    await button(`Remove ${basename(path)}`).click();
    await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  };

  harness.step("a film is presented while its later segments are held back; all pause on the same frame");
  await console.setBuffering("Buffer without caching");
  await hold("[6-9]|\\d\\d");
  await console.addFiles(reel);
  await fileRow(reel).filter({ hasText: /Ready/ }).waitFor();
  await console.stepPreview(3);
  await console.start();
  await expectRestingFrame(viewers, 3);
  await Promise.all(
    Object.values(viewers).map((one) =>
      one.evaluate(() => {
        const video = document.querySelector("video");
        video?.addEventListener("emptied", () => video.remove());
        Object.assign(window, { video });
      }),
    ),
  );
  await bar.play();
  await untilPlaying(viewers, (frame) => frame > 3);
  await bar.pause();
  const roomId = (await control.listSeats())[0]?.roomId ?? "";
  const { anchorPos } = await until("the room is paused", async () => {
    const record = (await control.listPlaybackRecords(roomId)).at(-1);
    return record?.state === "paused" && record.anchorPos > 0.2 && record;
  });
  await expectRestingFrame(viewers, Math.floor(anchorPos * FPS + 0.01));

  harness.step("the channel is sealed while they play, and they reach the last frame with the same player");
  await bar.seek(4);
  await bar.play();
  await untilPlaying(viewers, (frame) => frame > 4 * FPS);
  await control.stopFailingBucket();
  await until("the channel is complete", async () => (await listChannels())[0]?.status === "ready");
  await expectRestingFrame(viewers, REEL_SECONDS * FPS - 1);
  const keepsPicture = (one: Page) =>
    one.evaluate(() => (window as { video?: HTMLVideoElement }).video?.isConnected);
  for (const one of Object.values(viewers)) assert.ok(await keepsPicture(one), "the same player went on");
  await console.stop();

  harness.step("a silent film plays to its end, and says when it was exported again");
  await console.addFiles(silent);
  await isReady(silent);
  await fileRow(silent).click();
  await console.start();
  await bar.seek(7);
  await bar.play();
  await expectRestingFrame(viewers, SILENT_SECONDS * FPS - 1);
  await console.stop();
  await copyFile(reel, silent);
  await hears("Its file was changed or moved.");
  await remove(silent);
  await row(silent).waitFor({ state: "detached" });

  harness.step("five files fit, and the sixth is refused; one that is listed stays as it is");
  const isFull = () => page.locator("[aria-disabled]", { hasText: "Add video file" }).waitFor();
  const holdsChannels = (count: number) =>
    until(`the service holds ${count} channels`, async () => (await listChannels()).length === count);
  await hold("[1-9]");
  await console.addFiles(reel, first, second, third, fourth, fifth);
  await hears("Only 4 more files fit (max 5). 1 was not added.");
  await Promise.all([holdsChannels(5), isFull()]);
  await harness.screenshotThemes(page, "full");

  harness.step("one is removed in mid-push, one is refused with 413: each gives its slot back");
  await row(first).filter({ hasText: "Buffering: 20%" }).waitFor();
  await remove(first);
  await Promise.all([holdsChannels(4), row(first).waitFor({ state: "detached" })]);
  await control.stopFailingBucket();
  for (const take of [second, third, fourth]) await isReady(take);
  await control.failBucket({ key: "stream1\\.", action: 413 });
  await console.addFiles(fifth);
  const failed = fileRow(fifth).filter({ hasText: "larger than MediaPackage's 20 MB" });
  await Promise.all([failed.waitFor(), holdsChannels(4)]);
  await harness.screenshotThemes(page, "failed");
  await failed.click();
  await Promise.all([isReady(fifth), holdsChannels(5), isFull()]);

  harness.step("a channel that the service won't release stays, and goes at the next try");
  await control.fail({ path: "/api/v1/mediapackage/channels/*", method: "DELETE", status: 500 });
  await remove(third);
  await hears("Failed to remove file");
  await isReady(third);
  await remove(third);
  await holdsChannels(4);

  harness.step("after a reload the finished files are listed; leaving the page ends the unfinished one");
  await hold("[1-9]");
  await console.addFiles(first);
  await row(first).filter({ hasText: "Buffering: 20%" }).waitFor();
  await page.reload();
  await Promise.all([isReady(reel), isReady(second), holdsChannels(4)]);
  assert.equal(await row(first).count(), 0);

  harness.step("a change of the buffer mode leaves no unfinished channel and no worker");
  const countFfmpegWorkers = () => page.workers().filter((one) => one.url().includes("/ffmpeg/")).length;
  await console.addFiles(first);
  await row(first).filter({ hasText: "Buffering: 20%" }).waitFor();
  assert.equal(countFfmpegWorkers(), 2);
  await console.setBuffering("Buffer with S3");
  await button("Continue").click();
  await holdsChannels(4);
  // The console keeps one instance ready for uploads.
  await until("the channel's FFmpeg worker has ended", () => countFfmpegWorkers() <= 1);
  await control.stopFailingBucket();

  harness.step("a protected channel that arms late plays with a license");
  await console.setBuffering("Buffer without caching");
  await remove(second);
  await remove(fourth);
  await control.setChannelFaults(PRESENTER, { armingMs: "never" });
  await page.getByRole("switch", { name: "DRM" }).click();
  await button("Turn on").click();
  await row(reel).filter({ hasText: "Turn off DRM to use this" }).waitFor();
  await console.addFiles(short);
  await hears("Can't upload short.mp4");
  await console.addFiles(third);
  await row(third).filter({ hasText: "Warming DRM..." }).waitFor();
  await control.setChannelFaults(PRESENTER, {});
  await isReady(third);
  await fileRow(third).click();
  await hears("Preview is not available for DRM-protected files");
  await harness.screenshotThemes(page, "protected");
  await console.start();
  await untilProtectedFrame(viewers, 0);
  await bar.step("forward");
  await untilProtectedFrame(viewers, 1);
  await bar.seek(8);
  await untilProtectedFrame(viewers, 8 * FPS);
  // From now on it starts with a later segment.
  await viewer.reload();
  await untilProtectedFrame(viewers, 8 * FPS);
  await bar.play();
  await untilProtectedFrame(viewers, 10 * FPS - 1);
  await console.stop();

  harness.step("a channel whose page crashed is listed as interrupted, and gives its slot back");
  const channelsBefore = (await listChannels()).length;
  await hold("[1-9]");
  await console.addFiles(first);
  await row(first)
    .filter({ hasText: /Buffering: [1-9]/ })
    .waitFor();
  const session = await page.context().newCDPSession(page);
  const crash = page.waitForEvent("crash");
  // It never replies.
  session.send("Page.crash").catch(() => {});
  await crash;
  const revived = await openConsole(harness, await desktop.page(), PRESENTER);
  await revived.hears("Buffering was interrupted");
  await harness.screenshot(revived.page, "interrupted");
  await revived.button(`Remove ${basename(first)}`).click();
  await holdsChannels(channelsBefore);
});
