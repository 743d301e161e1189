import { basename, join } from "node:path";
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

export default scenario("channel-files", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const display = await openVirtualDisplay(harness);
  const film = (name: string, seconds: number) => writeTestFilm(join(folder, name), { seconds });
  const [reel, desktop, admin, viewer] = await Promise.all([
    film("reel.mp4", 40),
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    openMeeting(harness, ADMIN, MEETING),
    openMeeting(harness, VIEWER, MEETING),
  ]);
  await control.setPermissions(MEETING, ADMIN, { permissionRole: "admin" });
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await openMeeting(harness, PRESENTER, MEETING);
  const page = await desktop.page();
  const console = await openConsole(harness, page, PRESENTER);
  const { button, fileRow, hears } = console;
  const bar = playbackBar(admin);
  const viewers = { admin, viewer };
  const listChannels = () => control.listChannels(PRESENTER);

  harness.step("a film is presented while its later segments are held back");
  await console.setBuffering("Buffer without caching");
  await control.failBucket({ key: "stream([6-9]|\\d\\d)\\.ts", action: "hold", times: "always" });
  await console.addFiles(reel);
  await fileRow(reel).filter({ hasText: "Ready" }).waitFor();
  await harness.screenshot(page, "buffering");
  await console.start();
  await expectRestingFrame(viewers, 0);
  await bar.play();
  await untilPlaying(viewers);
  await bar.pause();
  await harness.screenshot(page, "presenting");
  await harness.screenshot(viewer, "viewer");
  assert.ok(await listChannels());
  await control.stopFailingBucket();
  await until("sealed", async () => (await listChannels())[0]?.status === "ready");
  await bar.play();
  await untilPlaying(viewers);
  await expectRestingFrame(viewers, 40 * FPS - 1);
});
