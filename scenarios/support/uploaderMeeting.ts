/*
 * Builds a meeting in steps: a virtual display first, then film, desktop application and admin's
 * viewer together, then the uploader's permission and attendance, and last the console.
 */
import { join } from "node:path";
import { writeTestFilm } from "../../local/media/testFilm";
import type { Harness } from "./harness";
import { attendMeeting, openMeeting } from "./meetingPeople";
import { openUploadsPage, UPLOADER } from "./uploadsPage";
import { openVirtualDisplay } from "./virtualDisplay";

export const MEETING = "accidents";
export const ADMIN = "noel@example.com";

/** Somebody buffers files in the desktop application, beside a window to present, and an admin watches. */
export async function openUploaderMeeting(harness: Harness, filmSeconds: number) {
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "gold");
  // These three need nothing from each other, but the application needs the display's name in its
  // environment.
  const [film, desktop, viewer] = await Promise.all([
    writeTestFilm(join(await harness.temporaryFolder(), "film.mp4"), { seconds: filmSeconds }),
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    openMeeting(harness, ADMIN, MEETING),
  ]);
  await harness.control.setPermissions(MEETING, UPLOADER, { canPresent: true });
  await attendMeeting(harness, UPLOADER, MEETING);
  const page = await desktop.page();
  // Given the application's own page, the console opens there instead of in a new browser, and is
  // switched to buffering with S3.
  return { film, desktop, viewer, page, console: await openUploadsPage(harness, { page }) };
}
