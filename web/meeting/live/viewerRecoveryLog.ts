import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { UnhealthyReason } from "./health";
import type { JanusViewerClient } from "./janusViewerClient";

export interface ClientHealth {
  connected: boolean;
  hasStream: boolean;
  hasVideo?: boolean;
  hasAudio?: boolean;
  isConnecting?: boolean;
  isLoading?: boolean;
}

interface Recovery {
  roomId: string;
  startedAt: number;
  attempts: number;
  reason: string;
  lastReason: string;
}

export function clientHealthSnapshot(
  client: Pick<JanusViewerClient, "isConnected" | "getStream">,
): ClientHealth {
  try {
    const stream = client.getStream();
    return {
      connected: client.isConnected(),
      hasStream: stream !== null,
      hasVideo: stream?.hasVideo,
      hasAudio: stream?.hasAudio,
      isConnecting: stream?.isConnecting,
      isLoading: stream?.isLoading,
    };
  } catch {
    return { connected: false, hasStream: false };
  }
}

export function classifyClientHealth(health: ClientHealth): string {
  if (!health.connected) return "disconnected";
  if (!health.hasStream) return "no_stream";
  if (health.isConnecting || health.isLoading) return "stuck_connecting";
  return health.hasVideo ? "unhealthy" : "no_video";
}

/** How often and how long the watched room had to be reconnected until it played again, or never did. */
class ViewerRecoveryLog {
  private current: Recovery | undefined;

  noteRecoveryAttempt(
    roomId: string,
    health: ClientHealth,
    source: "setup" | "watchdog",
    reason: UnhealthyReason | null,
  ): void {
    const key = `${source}:${reason ?? classifyClientHealth(health)}`;
    if (this.current?.roomId === roomId) {
      this.current.attempts += 1;
      this.current.lastReason = key;
    } else this.current = { roomId, startedAt: Date.now(), attempts: 1, reason: key, lastReason: key };
  }

  finish(roomId: string, outcome: "recovered" | "gave_up" | "abandoned"): void {
    if (this.current?.roomId !== roomId) return;
    const { startedAt, ...recovery } = this.current;
    this.current = undefined;
    mixpanelService.track(MixpanelEvent.MeetingRoomViewerRecovery, {
      outcome,
      ...recovery,
      recoveryMs: Date.now() - startedAt,
    });
  }
}

export const viewerRecoveryLog = new ViewerRecoveryLog();
