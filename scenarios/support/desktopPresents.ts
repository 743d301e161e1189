import type { Page } from "playwright-core";
import type { Harness } from "./harness";
import { attendMeeting } from "./meetingPeople";
import { openConsole } from "./openConsole";
import { openVirtualDisplay } from "./virtualDisplay";

/**
 * Somebody who has the meeting open presents from the desktop application. It knows the meeting, everybody
 * there hears of start and stop, and the presentation ends with the permission.
 */
export async function playDesktopPresentation(
  harness: Harness,
  email: string,
  meetingId: string,
  pages: Page[],
): Promise<void> {
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "gold");
  const userDataDir = await harness.temporaryFolder();
  const [desktop] = await Promise.all([
    harness.desktop({ userDataDir, headless: true, env: { DISPLAY: display.name } }),
    attendMeeting(harness, email, meetingId),
    harness.control.setPermissions(meetingId, email, { canPresent: true }),
  ]);
  const console = await openConsole(harness, await desktop.page(), email);
  await console.hears("Connected to Web");
  await console.pick("Storyboard");

  const allHear = (text: string) => Promise.all(pages.map((page) => page.getByText(text).first().waitFor()));
  const allSee = (text: string, state: "visible" | "detached") =>
    Promise.all(pages.map((page) => page.getByText(text).waitFor({ state })));
  // A toast shows for four seconds, and on a busy machine the console takes longer than that to finish.
  await Promise.all([allHear("started presenting"), console.start()]);
  // A meeting of the morning, still open in a forgotten tab.
  const forgotten = await attendMeeting(harness, email, "forgotten");
  await console.hears("Your presentation can be seen in 2 meetings");
  await console.button("Connected to 2 meetings").waitFor();
  forgotten.leave();
  await Promise.all([allHear("stopped streaming"), console.stop()]);
  await allSee("No active presentations", "visible");
  // Whoever leaves a meeting is missed only a moment later. The next presentation would go on there.
  await console.hears("Connected to Web");

  await console.start();
  await allSee("No active presentations", "detached");
  await harness.control.setPermissions(meetingId, email, { canPresent: false });
  await allSee("No active presentations", "visible");
  await console.button("Start presenting").waitFor();

  await console.hears("Connected to Web. You can't present yet");
  await console.pick("Storyboard");
  await console.button("Start presenting").click();
  await console.hears("Ask an admin of the meeting to let you present");
  await harness.screenshot(console.page, "no-right-to-present");
  // It would be shown as soon as they may, perhaps an hour later.
  await harness.untilSeatIsFree();
  await desktop.stop();
}
