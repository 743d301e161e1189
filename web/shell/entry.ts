import "../platform/olderSafari";
import { delay } from "../lib/delay";
import { loadWithRetries } from "../lib/loadWithRetries";
import { detectPlatform, Platform } from "../platform/platform";
import "../ui/theme.css";

/**
 * Starting the application blocks the main thread for about as long as connecting to a stream takes, so it waits for
 * the first frame. Not longer than this, though: on a slow network the main thread is mostly idle.
 */
const LONGEST_HEAD_START_MS = 500;

/**
 * The meeting that the URL links to, if the page can join it right away. Inside a meeting client, the client's library
 * has to identify the user first; and what the fragment carries, such as a sign-in code, has to be applied before
 * anything connects.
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
