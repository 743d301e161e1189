import { compactProps } from "../../analytics/compactProps";
import { sendWebrtcTelemetryReport } from "../../analytics/connection-telemetry/reports";
import { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";

const MAX_ENTRIES = 100;

interface Mismatch {
  recordAssetId: string;
  playingAssetId: string;
  epoch: number;
  seekId?: string | null;
}

type DroppedKind = "refresh_after_switch" | "resolve_old_seek" | "source_changed_late";

interface DroppedDetails {
  epoch?: number;
  assetId?: string;
  seekId?: string;
  droppedSeekId?: string;
}

interface StaleSourceDeps {
  report(payload: EventProperties): void;
  trackDropped(properties: EventProperties): void;
}

/** Measures how long a room's record and its player disagree about the asset, when it takes a re-fetch to heal. */
export class StaleSourceTracker {
  private readonly open = new Map<string, Mismatch & { since: number; refetches: number }>();
  private readonly reported = new Set<string>();
  private readonly dropped = new Set<string>();

  constructor(private readonly deps: StaleSourceDeps) {}

  mismatch(roomId: string, info: Mismatch): void {
    const entry = this.open.get(roomId);
    if (entry?.epoch === info.epoch && entry.recordAssetId === info.recordAssetId) {
      entry.playingAssetId = info.playingAssetId;
      entry.seekId = info.seekId ?? entry.seekId;
      return;
    }
    this.gaveUp(roomId);
    dropOldest(this.open.set(roomId, { ...info, since: Date.now(), refetches: 0 }));
  }

  stuck(roomId: string, refetches: number): void {
    const entry = this.open.get(roomId);
    if (entry) entry.refetches = Math.max(entry.refetches, refetches);
  }

  matched(roomId: string): void {
    this.close(roomId, "recovered");
  }

  gaveUp(roomId: string): void {
    this.close(roomId, "still_stale");
  }

  forget(roomId: string): void {
    this.open.delete(roomId);
  }

  /** @public */
  reset(): void {
    for (const entries of [this.open, this.reported, this.dropped]) entries.clear();
  }

  /** Counts late information that was not applied, once for each room, kind and epoch. */
  droppedInfo(roomId: string, kind: DroppedKind, details: DroppedDetails): void {
    if (!isFirst(this.dropped, `${roomId}:${kind}:${details.epoch ?? "-"}`)) return;
    this.deps.trackDropped(compactProps({ roomId, kind, pipeline: "hls", ...details }));
  }

  private close(roomId: string, outcome: "recovered" | "still_stale"): void {
    const entry = this.open.get(roomId);
    this.open.delete(roomId);
    if (!entry?.refetches || !isFirst(this.reported, `${roomId}:${entry.epoch}`)) return;
    const { since, epoch, ...rest } = entry;
    const staleMs = Math.max(0, Date.now() - since);
    this.deps.report(compactProps({ roomId, ...rest, recordEpoch: epoch, staleMs, outcome }));
  }
}

function isFirst(seen: Set<string>, key: string): boolean {
  if (seen.has(key)) return false;
  dropOldest(seen.add(key));
  return true;
}

function dropOldest(entries: Set<string> | Map<string, unknown>): void {
  const [oldest] = entries.keys();
  if (entries.size > MAX_ENTRIES && oldest !== undefined) entries.delete(oldest);
}

export const sharedStaleSourceTracker = new StaleSourceTracker({
  report: (payload) => sendWebrtcTelemetryReport("stale_source", payload),
  trackDropped: (properties) => mixpanelService.track(MixpanelEvent.PlaybackStaleInfoDropped, properties),
});
