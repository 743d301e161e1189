import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "mara@example.com";
const ADMIN = "noel@example.com";
const VIEWER = "iris@example.com";
const MEETING = "dailies";
const FPS = 25;
const REEL_SECONDS = 24;

export default scenario("channel-files", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const display = await openVirtualDisplay(harness);
  const film = (name: string, seconds: number) => writeTestFilm(join(folder, name), { seconds });
  const [reel, desktop, admin, viewer] = await Promise.all([
    film("reel.mp4", REEL_SECONDS),
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    openMeeting(harness, ADMIN, MEETING),
    openMeeting(harness, VIEWER, MEETING),
  ]);
  await control.setPermissions(MEETING, ADMIN, { permissionRole: "admin" });
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await openMeeting(harness, PRESENTER, MEETING);
  const page = await desktop.page();
  const console = await openConsole(harness, page, PRESENTER);
  const { fileRow } = console;
  const bar = playbackBar(admin);
  const viewers = { admin, viewer };
  const listChannels = () => control.listChannels(PRESENTER);

  harness.step("a film is presented while its later segments are held back; all pause on the same frame");
  await console.setBuffering("Buffer without caching");
  await control.failBucket({ key: "stream([6-9]|\\d\\d)\\.ts", action: "hold", times: "always" });
  await console.addFiles(reel);
  await fileRow(reel).filter({ hasText: "Ready" }).waitFor();
  await console.stepPreview(3);
  await console.start();
  await expectRestingFrame(viewers, 3);
  await Promise.all(
    Object.values(viewers).map((one) => one.evaluate(() => Object.assign(window, { wasNotReloaded: true }))),
  );
  await bar.play();
  await untilPlaying(viewers);
  await bar.pause();
  const roomId = (await control.listSeats())[0]?.roomId ?? "";
  const { anchorPos } = await until("the room is paused", async () => {
    const record = (await control.listPlaybackRecords(roomId)).at(-1);
    return record?.state === "paused" && record.anchorPos > 0.2 && record;
  });
  await expectRestingFrame(viewers, Math.floor(anchorPos * FPS + 0.01));

  harness.step("the channel is sealed while they play, and they reach the last frame without a reload");
  await bar.seek(9);
  await bar.play();
  await untilPlaying(viewers, (frame) => frame > 9 * FPS);
  await control.stopFailingBucket();
  await until("the channel is complete", async () => (await listChannels())[0]?.status === "ready");
  await expectRestingFrame(viewers, REEL_SECONDS * FPS - 1);
  for (const one of Object.values(viewers)) assert.ok(await one.evaluate(() => "wasNotReloaded" in window));
  await console.stop();
});
