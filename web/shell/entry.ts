import { detectPlatform, Platform } from "../platform/platform";
import "../ui/theme.css";

/** A meeting link connects before the interface runs. A sign-in code in the link first decides who comes. */
async function joinMeetingOfLink(): Promise<void> {
  const { pathname, hash } = window.location;
  const [, id] = /^\/web\/meeting\/([^/]+)\/?$/.exec(pathname) ?? [];
  if (!id || detectPlatform() !== Platform.WEB || hash.includes("authCode=")) return;
  const { joinAhead } = await import("../meeting/meetingVisit");
  void joinAhead(decodeURIComponent(id)).catch(reportFailure);
}

const reportFailure = (error: unknown) => console.warn("[entry] Could not join the meeting ahead:", error);

// The entry page preloads both.
void joinMeetingOfLink()
  .catch(reportFailure)
  .then(() => import("./bootstrap"));
