import "../platform/olderSafari";
import { identifyVisitor } from "../account/identifyVisitor";
import { mixpanelService } from "../analytics/service";
import { delay } from "../lib/delay";
import { loadWithRetries } from "../lib/loadWithRetries";
import { detectPlatform, Platform } from "../platform/platform";
import "../ui/theme.css";

/**
 * Starting the application blocks the main thread for about as long as connecting to a stream takes, so it waits for
 * the first frame. Not longer than this, though: on a slow network the main thread is mostly idle. When the gateway is
 * known by then, the frame is near, and gets as long again.
 */
const HEAD_START_MS = 500;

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
  mixpanelService.setMeetingId(meetingId);
  // The service responds while the scripts that connect are compiled.
  const visitor = identifyVisitor(new AbortController().signal);
  const { joinAhead, isGatewayKnown } = await import("../meeting/meetingVisit");
  const picture = joinAhead(meetingId, visitor);
  await Promise.race([picture, delay(HEAD_START_MS)]);
  if (isGatewayKnown()) await Promise.race([picture, delay(HEAD_START_MS)]);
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
