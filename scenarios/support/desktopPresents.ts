import type { Page } from "playwright-core";
import { openMeeting } from "./meetingPeople";
import { openConsole } from "./openConsole";
import type { Stage } from "./stage";
import { openVirtualDisplay } from "./virtualDisplay";

/**
 * Somebody who has the meeting open presents from the desktop application. It knows the meeting, everybody
 * there hears of start and stop, and the presentation ends with the permission.
 */
export async function playDesktopPresentation(
  stage: Stage,
  email: string,
  meetingId: string,
  pages: Page[],
): Promise<void> {
  const display = await openVirtualDisplay(stage);
  display.openWindow("Storyboard", "gold");
  const userDataDir = await stage.temporaryFolder();
  const [desktop] = await Promise.all([
    stage.desktop({ userDataDir, headless: true, env: { DISPLAY: display.name } }),
    openMeeting(stage, email, meetingId),
    stage.control.setPermissions(meetingId, email, { canPresent: true }),
  ]);
  const console = await openConsole(stage, await desktop.page(), email);
  await console.hears("Connected to Web");
  await console.pick("Storyboard");

  const allHear = (text: string) => Promise.all(pages.map((page) => page.getByText(text).first().waitFor()));
  const notices = (text: string) =>
    Promise.all(pages.map((page) => page.getByText(text).first().waitFor({ state: "detached" })));
  await console.start();
  await allHear("started presenting");
  await console.stop();
  await allHear("stopped streaming");
  await allHear("No active presentations");

  await notices("stopped streaming");
  await console.start();
  await stage.control.setPermissions(meetingId, email, { canPresent: false });
  await allHear("stopped streaming");
  await console.button("Start presenting").waitFor();
  await desktop.stop();
}
