import { delay } from "../lib/delay";
import { detectPlatform, Platform } from "../platform/platform";
import "../ui/theme.css";

/**
 * The application's start holds the main thread up for as long as connecting to a picture takes. So it waits for the
 * picture, but no longer than this: on a slow network the thread is free most of the time.
 */
const LONGEST_HEAD_START_MS = 500;

/** The meeting of the link. In a meeting client, the client's own script first says who comes. */
function linkedMeeting(): string | undefined {
  const [, id] = /^\/web\/meeting\/([^/]+)\/?$/.exec(window.location.pathname) ?? [];
  return id && detectPlatform() === Platform.WEB ? decodeURIComponent(id) : undefined;
}

async function start(): Promise<void> {
  const meetingId = linkedMeeting();
  // A sign-in code in the link decides who comes, and only the application takes it.
  if (meetingId && !window.location.hash.includes("authCode=")) {
    const { joinAhead } = await import("../meeting/meetingVisit");
    await Promise.race([joinAhead(meetingId), delay(LONGEST_HEAD_START_MS)]);
  }
}

void start()
  .catch((error: unknown) => console.warn("[entry] Could not join the meeting ahead:", error))
  .then(() => {
    // The route asks for its page only once the application runs.
    if (linkedMeeting()) import("../meeting/MeetingRoomPage").catch(() => {});
    return import("./bootstrap");
  });
