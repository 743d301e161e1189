import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { ViewerStateRecord } from "./viewerStateReporter";

/** Within a room one event; between two rooms the end in one and the start in the other. */
export function trackViewerStateTransition(
  previous: ViewerStateRecord,
  next: ViewerStateRecord,
  issuesKey: string,
): ViewerStateRecord {
  const isSameRoom = previous.roomId === next.roomId;
  if (isSameRoom && previous.state === next.state) return previous;
  const track = (roomId: string | null, change: Record<string, unknown>) =>
    roomId !== null &&
    mixpanelService.track(MixpanelEvent.MeetingRoomViewerStateChanged, {
      publisherRoomId: roomId,
      ...change,
    });
  const previousStateDurationMs = Math.round(next.since - previous.since);
  const issues = next.state === "degraded" ? { issues: issuesKey.split(",") } : {};
  if (isSameRoom) {
    if (previous.state && next.state) {
      track(next.roomId, {
        previousState: previous.state,
        state: next.state,
        previousStateDurationMs,
        ...issues,
      });
    }
    return next;
  }
  if (previous.state) {
    track(previous.roomId, { previousState: previous.state, state: "none", previousStateDurationMs });
  }
  if (next.state) track(next.roomId, { previousState: "none", state: next.state, ...issues });
  return next;
}
