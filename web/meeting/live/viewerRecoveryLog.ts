import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { UnhealthyReason } from "./health";
import type { JanusViewerClient } from "./janusViewerClient";

const MAX_ENTRIES = 100;

export interface ClientHealth {
  connected: boolean;
  hasStream: boolean;
  hasVideo?: boolean;
  hasAudio?: boolean;
  isConnecting?: boolean;
  isLoading?: boolean;
}

interface Recovery {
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

/** How often and how long rooms had to be reconnected until they played again, or never did. */
class ViewerRecoveryLog {
  private readonly entries = new Map<string, Recovery>();

  noteRecoveryAttempt(
    roomId: string,
    health: ClientHealth,
    source: "setup" | "watchdog",
    reason: UnhealthyReason | null,
  ): void {
    const key = `${source}:${reason ?? classifyClientHealth(health)}`;
    const known = this.entries.get(roomId);
    if (known) {
      known.attempts += 1;
      known.lastReason = key;
      return;
    }
    const [oldest] = this.entries.keys();
    if (this.entries.size >= MAX_ENTRIES && oldest !== undefined) this.entries.delete(oldest);
    this.entries.set(roomId, { startedAt: Date.now(), attempts: 1, reason: key, lastReason: key });
  }

  finish(roomId: string, outcome: "recovered" | "gave_up" | "abandoned"): void {
    const entry = this.entries.get(roomId);
    if (!entry) return;
    this.entries.delete(roomId);
    const { startedAt, ...recovery } = entry;
    mixpanelService.track(MixpanelEvent.MeetingRoomViewerRecovery, {
      roomId,
      outcome,
      ...recovery,
      recoveryMs: Date.now() - startedAt,
    });
  }
}

export const viewerRecoveryLog = new ViewerRecoveryLog();
