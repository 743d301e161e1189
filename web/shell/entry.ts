import { delay } from "../lib/delay";
import { loadWithRetries } from "../lib/loadWithRetries";
import { detectPlatform, Platform } from "../platform/platform";
import "../ui/theme.css";

/**
 * The application's start holds the main thread up for as long as connecting to a picture takes. So it waits for the
 * picture, but no longer than this: on a slow network the thread is free most of the time.
 */
const LONGEST_HEAD_START_MS = 500;

/**
 * The meeting of the link. In a meeting client, the client's own library first says who comes. What the fragment hands
 * over, such as a sign-in code, is for the application to take before anything connects.
 */
function linkedMeeting(): string | undefined {
  const { pathname, hash } = window.location;
  const [, id] = /^\/web\/meeting\/([^/]+)\/?$/.exec(pathname) ?? [];
  if (!id || hash || detectPlatform() !== Platform.WEB) return undefined;
  try {
    return decodeURIComponent(id);
  } catch {
    return undefined;
  }
}

async function joinLinkedMeeting(meetingId: string): Promise<void> {
  const { joinAhead } = await import("../meeting/meetingVisit");
  await Promise.race([joinAhead(meetingId), delay(LONGEST_HEAD_START_MS)]);
}

async function start(): Promise<void> {
  const meetingId = linkedMeeting();
  if (meetingId) {
    await joinLinkedMeeting(meetingId).catch((error: unknown) =>
      console.warn("[entry] Could not join the meeting ahead:", error),
    );
    // The route asks for its page only once the application runs.
    import("../meeting/MeetingRoomPage").catch(() => {});
  }
  loadWithRetries(
    () => import("./bootstrap"),
    () => {},
  );
}

void start();
