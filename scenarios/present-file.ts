import { rename } from "node:fs/promises";
import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import type { PlaybackRecordCommand } from "../web/realtime/events/playback";
import { assert, pause, until } from "./support/expect";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { recordAfter } from "./support/recordAfter";
import { expectRestingFrame, readStage, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { isMarked } from "./support/shownFrames";

const MEETING = "review";
const PRESENTER = "mara@example.com";
const FPS = 30000 / 1001;
const SECONDS = 40;
const LAST_FRAME = Math.round(SECONDS * FPS) - 1;
const START_FRAME = 4;
/** Longer than every timeout that watches live video. The other steps use most of it up. */
const LONG_PAUSE_MS = 15_000;
/** In a smaller picture, the forensic mark would touch the frame number. */
const NEW_SIZE = { width: 672, height: 378 };

/** The engine goes to the nearest frame, a browser's player to the one that covers the time. */
const DELIVERIES = [
  { name: "real time", isBuffered: false, frameAt: (seconds: number) => Math.round(seconds * FPS) },
  { name: "buffered", isBuffered: true, frameAt: (seconds: number) => Math.floor(seconds * FPS + 0.01) },
];

export default scenario("present-file", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const film = (name: string, size = { width: 640, height: 360 }) =>
    writeTestFilm(join(folder, `${name}.mp4`), { seconds: SECONDS, fps: "30000/1001", size });
  // The first to join is the admin.
  const [admin, desktop, newExport, ...films] = await Promise.all([
    openMeeting(harness, "noel@example.com", MEETING),
    harness.desktop({ headless: true }),
    film("export", NEW_SIZE),
    film("live"),
    film("stored"),
  ]);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const [viewer, console] = await Promise.all([
    openMeeting(harness, "iris@example.com", MEETING),
    openConsole(harness, await desktop.page(), PRESENTER),
  ]);
  await attendMeeting(harness, PRESENTER, MEETING);
  const both = { admin, viewer };
  const [adminBar, viewerBar] = [playbackBar(admin), playbackBar(viewer)];
  let roomId = "";

  const records = () => control.listPlaybackRecords(roomId);
  async function start(): Promise<void> {
    await console.start();
    roomId = await until("there is a room", async () => (await control.listSeats())[0]?.roomId);
  }
  async function playAndHoldPause(bar: typeof adminBar, from: number, by?: "keyboard"): Promise<number> {
    await bar.play();
    await untilPlaying(both, (frame) => frame > from + 10);
    const pressed = await bar.holdPause(by);
    await expectRestingFrame(both, pressed);
    return pressed;
  }

  for (const [index, { name, isBuffered, frameAt }] of DELIVERIES.entries()) {
    harness.step(`${name}: the room starts on the frame at which the preview stood`);
    const path = films[index] ?? "";
    if (isBuffered) await console.setBuffering("Buffer with S3");
    await console.addFiles(path);
    if (isBuffered) await console.fileRow(path).filter({ hasText: /Ready/ }).click();
    const previewShows = (frame: number) =>
      until(`the preview shows frame ${frame}`, async () => (await readStage(console.page))?.frame === frame);
    await previewShows(0);
    await console.stepPreview(START_FRAME);
    await previewShows(START_FRAME);
    await start();
    await expectRestingFrame(both, START_FRAME);

    harness.step("  an admin pauses under the press, steps each way and seeks");
    const pressed = await playAndHoldPause(adminBar, START_FRAME);
    await adminBar.step("forward");
    await expectRestingFrame(both, pressed + 1);
    await adminBar.step("backward", 3);
    await expectRestingFrame(both, pressed - 2);
    const pressedAgain = await playAndHoldPause(adminBar, pressed, "keyboard");
    await adminBar.step("backward");
    await expectRestingFrame(both, pressedAgain - 1);
    const { anchorPos } = await recordAfter(records, () => adminBar.seek(SECONDS - 2));
    await expectRestingFrame(both, frameAt(anchorPos));

    harness.step("  the file ends on its last frame, and with the loop on it begins again");
    await adminBar.play();
    await expectRestingFrame(both, LAST_FRAME);
    await recordAfter(records, () => adminBar.seek(SECONDS - 2));
    await adminBar.setLoop(true);
    await adminBar.play();
    await untilPlaying(both, (frame) => frame < LAST_FRAME / 2);
    const afterLoop = await adminBar.holdPause();

    harness.step("  a third viewer joins the paused room");
    const longPause = pause(isBuffered ? 0 : LONG_PAUSE_MS);
    const latecomer = await openMeeting(harness, "tess@harbour.example", MEETING);
    await expectRestingFrame({ ...both, latecomer }, afterLoop);
    await latecomer.context().close();

    harness.step("  a viewer asks for control, is declined, asks again, is allowed, and pauses the room");
    assert.ok(await viewerBar.button("Play").isDisabled());
    await viewerBar.click("Ask for playback control");
    await admin.getByText(/wants to use playback in .*'s stream/).hover();
    if (!isBuffered) await harness.screenshot(admin, "request-notice");
    await Promise.all([
      viewer.getByText("Admin declined your request").waitFor(),
      adminBar.button("Decline").click(),
    ]);
    await viewerBar.click("Ask for playback control");
    await viewerBar.button("Waiting for an admin to answer").waitFor();
    await adminBar.wake();
    await admin
      .getByRole("button", { name: /^View participants.*playback control requested/ })
      .press("Enter");
    const allow = admin.getByRole("button", { name: /^Allow .* to use playback/ });
    await allow.waitFor();
    if (!isBuffered) await harness.screenshotThemes(admin, "request");
    await allow.click();
    await admin.keyboard.press("Escape");
    await viewer.getByRole("dialog", { name: "You can use playback" }).getByText("Got it").click();
    await longPause;
    const covers = await Promise.all(
      [admin, viewer].map((page) => page.locator("main > [role=status]").count()),
    );
    assert.deepEqual(covers, [0, 0], "a long pause does not read as buffering");
    const viewersFrame = await playAndHoldPause(viewerBar, afterLoop);
    if (!isBuffered) await harness.screenshot(viewer, "granted");

    if (!isBuffered) {
      harness.step("  the presenter's acknowledgements are lost, and come back");
      await control.setPlaybackFault(PRESENTER, { dropAcks: true });
      await adminBar.play();
      const warning = viewer.getByText("Presenter not responding");
      await warning.waitFor({ state: "attached" });
      await control.setPlaybackFault(PRESENTER, {});
      await warning.waitFor({ state: "detached" });
      await untilPlaying(both, (frame) => frame !== viewersFrame);

      harness.step("  the film is exported again: after a press, viewers see the new one on the same frame");
      let resting = 0;
      const placed = await recordAfter(records, async () => {
        resting = await viewerBar.holdPause();
      });
      await rename(newExport, path);
      await console.fileRow(path).filter({ hasText: "There is a newer export." }).click();
      for (const page of Object.values(both))
        await until("the new film is there", () =>
          page.evaluate((width) => document.querySelector("video")?.videoWidth === width, NEW_SIZE.width),
        );
      await expectRestingFrame(both, resting);
      assert.equal((await records()).at(-1)?.anchorPos, placed.anchorPos, "the room has not moved");
    } else {
      harness.step("  the console has acknowledged the pause, though it plays nothing");
      const { version, anchorPos: reportedPos } = (await records()).at(-1) ?? {};
      const acknowledgement = await until("the pause is acknowledged", async () =>
        (await control.listEvents("playback-command"))
          .map(({ data }) => data as PlaybackRecordCommand)
          .findLast((command) => command.action === "ack" && command.version === version),
      );
      const { epoch } = acknowledgement;
      assert.deepEqual(acknowledgement, { v: 1, roomId, action: "ack", epoch, version, reportedPos });
    }

    harness.step("  after Stop the seat is free");
    await console.stop();
    await harness.untilSeatIsFree();
    await viewer.getByText("No active presentations").waitFor();
    if (isBuffered) break;

    harness.step("  with a forensic mark: the grant is gone, and a paused picture keeps the mark");
    const forensic = console.page.getByRole("switch", { name: "Forensic watermark" });
    await forensic.click();
    await console.button("Turn on").click();
    await start();
    await expectRestingFrame(both, 0);
    await viewerBar.button("Ask for playback control").waitFor();
    await playAndHoldPause(adminBar, 0);
    const still = "canvas[data-paused-frame]:not([hidden])";
    assert.ok(
      await isMarked(viewer, { own: "Iris", other: "Noel" }, still),
      "Iris's name stands in her still",
    );
    await console.stop();
    await forensic.click();
  }
});
