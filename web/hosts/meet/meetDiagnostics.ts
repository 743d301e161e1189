import { meet } from "@googleworkspace/meet-addons/meet.addons";
import { apiBaseUrl } from "../../platform/apiBaseUrl";
import { clientHeaders } from "../../platform/clientHeaders";
import { addBreadcrumb, setReportContext, setReportTags } from "../../platform/crashReports";
import { isFramed } from "../../platform/platform";

let isFromBfcache = false;
window.addEventListener("pageshow", ({ persisted }) => {
  isFromBfcache = persisted;
});

export function meetErrorType(error: unknown): string {
  return (error as { errorType?: string } | null)?.errorType ?? "Unknown";
}

/** What the service is told of each attempt to open the add-on. */
interface MeetJoinAttempt {
  /** Unknown when the page starts. */
  meetingId?: string;
  /** As the SDK names it. */
  frameType: string;
  hasSdkParam: boolean;
  isTopWindow: boolean;
  navType: string;
  referrerOrigin: string;
  userAgent: string;
}

/** The SDK reads the frame type from the URL, and throws where Meet has not put it there. */
function frameTypeOrUnknown(): string {
  try {
    return meet.addon.getFrameType();
  } catch {
    return "unknown";
  }
}

export function describeJoinAttempt(meetingId?: string): MeetJoinAttempt {
  const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  return {
    meetingId,
    frameType: frameTypeOrUnknown(),
    hasSdkParam: new URLSearchParams(window.location.search).has("meet_sdk"),
    isTopWindow: !isFramed(),
    navType: navigation?.type ?? "unknown",
    referrerOrigin: URL.canParse(document.referrer) ? new URL(document.referrer).origin : "",
    userAgent: navigator.userAgent,
  };
}

export function setMeetCrashContext(meetingId?: string): void {
  const frame = describeJoinAttempt(meetingId);
  const { href, pathname, search } = window.location;
  const query = new URLSearchParams(search);
  setReportTags({
    "meet.is_top_window": frame.isTopWindow,
    "meet.has_sdk_param": frame.hasSdkParam,
    "meet.has_session_id": query.has("meet_session_id"),
    "meet.frame_type": frame.frameType,
    "meet.nav_type": frame.navType,
    "meet.from_bfcache": isFromBfcache,
    "meet.visibility": document.visibilityState,
    "meet.referrer_origin": frame.referrerOrigin,
    "meet.cookies_enabled": navigator.cookieEnabled,
    "meet.online": navigator.onLine,
    "meet.connection":
      (navigator as { connection?: { effectiveType?: string } }).connection?.effectiveType ?? "unknown",
  });
  setReportContext("meet", {
    // Also inside a return URL, where it is percent-encoded.
    url: href.replace(/(meet_sdk(?:=|%3D))[^&#]*/gi, "$1<redacted>"),
    pathname,
    searchKeys: [...query.keys()],
    screen: { width: screen.width, height: screen.height },
    viewport: { width: window.innerWidth, height: window.innerHeight },
    userAgent: frame.userAgent,
    languages: navigator.languages,
    meetingId,
  });
}

/** Best effort: nothing waits for it, and it outlives a frame that Meet unloads. */
export function reportMeetJoinAttempt(attempt: MeetJoinAttempt): void {
  fetch(`${apiBaseUrl()}/meet/join-attempt`, {
    method: "POST",
    headers: { "Content-Type": "application/json", ...clientHeaders() },
    credentials: "include",
    keepalive: true,
    body: JSON.stringify(attempt),
  }).catch(() => undefined);
}

export async function traceMeetSdkStep<Result>(
  label: string,
  step: () => Result | Promise<Result>,
): Promise<Result> {
  const crumb = { category: "meet.sdk", level: "info", message: label } as const;
  const startedAt = performance.now();
  const elapsedMs = () => Math.round(performance.now() - startedAt);
  addBreadcrumb({ ...crumb, data: { phase: "start" } });
  try {
    const result = await step();
    addBreadcrumb({ ...crumb, data: { phase: "end", elapsedMs: elapsedMs() } });
    return result;
  } catch (error) {
    addBreadcrumb({
      ...crumb,
      level: "error",
      data: { phase: "error", elapsedMs: elapsedMs(), errorType: meetErrorType(error) },
    });
    throw error;
  }
}
