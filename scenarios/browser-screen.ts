import { openCountingTab } from "./support/countingTab";
import { openMeeting } from "./support/meetingPeople";
import { scenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";
import { clickOverlayControl } from "./support/stagePixels";

const MEETING = "review";

export default scenario("browser-screen", async (harness) => {
  const presenter = await openMeeting(harness, "noel@example.com", MEETING, { capture: { tab: "Counting" } });
  const tab = await openCountingTab(presenter.context(), "Counting");
  const viewer = await openMeeting(harness, "iris@example.com", MEETING);
  await presenter.bringToFront();

  harness.step("a tab is picked, seen in the preview, and presented");
  await clickOverlayControl(presenter, (options) =>
    presenter.getByRole("button", { name: "File buffer" }).click(options),
  );
  const panel = presenter.getByRole("dialog", { name: "Present" });
  await panel.waitFor();
  await harness.screenshot(presenter, "empty");
  await panel.getByRole("button", { name: "Present your screen" }).click();
  await panel.getByText("Ready to present").waitFor();
  await harness.screenshot(presenter, "preview");
  await panel.getByRole("button", { name: "Security settings" }).click();
  await harness.screenshot(presenter, "security");
  await panel.getByRole("button", { name: "Start presenting" }).click();
  await panel.getByRole("button", { name: "Stop presenting" }).waitFor();
  await harness.screenshot(presenter, "live");
  await seesMovingVideo(viewer);
  await harness.screenshot(viewer, "viewer");
  await panel.getByRole("button", { name: "Stop presenting" }).click();
  await panel.getByRole("button", { name: "Start presenting" }).waitFor();
  await viewer.getByText("No active presentations").waitFor();
  await tab.close();
});
