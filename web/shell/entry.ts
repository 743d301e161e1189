import { delay } from "../lib/delay";
import { detectPlatform, Platform } from "../platform/platform";
import "../ui/theme.css";

/**
 * The application's start holds the main thread up for as long as connecting to a picture takes. So it waits for the
 * picture, but no longer than this: on a slow network the thread is free most of the time.
 */
const LONGEST_HEAD_START_MS = 500;

/** A sign-in code in the link first decides who comes. */
async function joinMeetingOfLink(): Promise<void> {
  const { pathname, hash } = window.location;
  const [, id] = /^\/web\/meeting\/([^/]+)\/?$/.exec(pathname) ?? [];
  if (!id || detectPlatform() !== Platform.WEB || hash.includes("authCode=")) return;
  const { joinAhead } = await import("../meeting/meetingVisit");
  await Promise.race([joinAhead(decodeURIComponent(id)), delay(LONGEST_HEAD_START_MS)]);
}

// The entry page preloads both.
void joinMeetingOfLink()
  .catch((error: unknown) => console.warn("[entry] Could not join the meeting ahead:", error))
  .then(() => import("./bootstrap"));
