import { openMeeting } from "./support/meetingPeople";
import { expectRestingFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { clickOverlayControl } from "./support/stagePixels";

const MEETING = "dailies";
const PRESENTER = "noel@example.com";
/** Each sample clip counts from a thousand of its own. */
const HARBOUR_FRAME = 2000;

export default scenario("cloud-in-meeting", async (harness) => {
  const presenter = await openMeeting(harness, PRESENTER, MEETING);
  const viewer = await openMeeting(harness, "iris@example.com", MEETING);
  const panel = presenter.getByRole("dialog", { name: "Present" });
  const button = (name: string | RegExp) => panel.getByRole("button", { name });

  const files = panel.getByRole("region", { name: "Files" });
  const open = async (...names: string[]) => {
    for (const name of names) await files.getByRole("button", { name }).click();
  };
  const openPanel = () =>
    clickOverlayControl(presenter, (options) =>
      presenter.getByRole("button", { name: "File buffer" }).click(options),
    );
  const prepare = (name: string) => files.getByRole("button", { name: `Prepare ${name}` });

  harness.step("the browser blocks the window that Box's consent needs; a click opens it");
  const letWindowsOpen = await presenter.evaluateHandle(() => {
    const { open } = window;
    window.open = () => null;
    return () => {
      window.open = open;
    };
  });
  await openPanel();
  await button(/App integrations/).click();
  await button(/^Box/).click();
  await panel.getByText("Connect your Box account to continue.").waitFor();
  await letWindowsOpen.evaluate((allow) => allow());
  const [consent] = await Promise.all([presenter.waitForEvent("popup"), button("Connect").click()]);
  await consent.getByRole("button", { name: "Allow" }).click();
  await open("Northlight Pictures", "Features", "The Long Tide");

  harness.step("a file is prepared and presented; a viewer reads its number from the pixels");
  await prepare("Harbour at dawn.mp4").click();
  await files.getByRole("img", { name: "Already added" }).waitFor();
  await harness.screenshot(presenter, "prepared");
  await button("Start presenting").click();
  await button("Stop presenting").waitFor();
  await expectRestingFrame({ viewer }, HARBOUR_FRAME);
  await harness.screenshot(presenter, "live");
  await button("Stop presenting").click();
  await viewer.getByText("No active presentations").waitFor();
});
