import { openMeeting } from "./support/meetingPeople";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";
import { openVirtualDisplay } from "./support/virtualDisplay";

const MEETING = "buffered";
const PRESENTER = "iris@example.com";

export default scenario("buffered-share", async (harness) => {
  const display = await openVirtualDisplay(harness, { width: 1920, height: 1080 });
  display.openPlayer("Reel 3", await makeNumberedClip(await harness.temporaryFolder(), 10));
  const desktop = await harness.desktop({ headless: false, env: { DISPLAY: display.name } });
  const console = await openConsole(harness, await desktop.page(), PRESENTER);
  const viewer = await openMeeting(harness, PRESENTER, MEETING);

  harness.step("shares the whole screen through the buffer");
  await console.setScreenshareBuffering(true);
  await console.pick("Entire screen");
  await harness.screenshot(console.page, "picked");
  await console.start();
  await harness.screenshot(console.page, "live");
  await seesMovingVideo(viewer, 20_000);
  await harness.screenshot(viewer, "watching");
  await console.stop();
});
