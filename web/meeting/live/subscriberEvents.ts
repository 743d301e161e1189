import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { TrickledCandidate } from "../../webrtc/janusMessages";

export function trackInboundCandidate(roomId: string, candidate: TrickledCandidate): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomAddICECandidate, {
    roomId,
    direction: "inbound",
    candidate,
  });
}

export function trackInboundCandidateError(roomId: string, error: unknown): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomWebRTCError, {
    roomId,
    error: (error instanceof Error && error.message) || "Failed to add ICE candidate",
    errorType: "ice",
    fatal: false,
  });
}
