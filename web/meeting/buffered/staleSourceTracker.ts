import { compactProps } from "../../analytics/compactProps";
import { sendWebrtcTelemetryReport } from "../../analytics/connection-telemetry/reports";
import { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";

interface Mismatch {
  recordAssetId: string;
  playingAssetId: string;
  epoch: number;
  seekId?: string | null;
}

type DroppedKind = "refresh_after_switch" | "source_changed_late";

interface DroppedDetails {
  epoch?: number;
  assetId?: string;
}

interface StaleSourceDeps {
  report(payload: EventProperties): void;
  trackDropped(properties: EventProperties): void;
}

/**
 * Measures how long the record and the player of the watched room disagree about the asset, when it takes a re-fetch to
 * heal.
 */
export class StaleSourceTracker {
  private open: (Mismatch & { roomId: string; since: number; refetches: number }) | undefined;
  /** Each kind of report is made once in an epoch. */
  private readonly made = new Set<string>();

  constructor(private readonly deps: StaleSourceDeps) {}

  mismatch(roomId: string, info: Mismatch): void {
    const entry = this.open;
    if (entry?.epoch === info.epoch && entry.recordAssetId === info.recordAssetId) {
      entry.playingAssetId = info.playingAssetId;
      entry.seekId = info.seekId ?? entry.seekId;
      return;
    }
    this.gaveUp();
    this.open = { roomId, ...info, since: Date.now(), refetches: 0 };
  }

  stuck(refetches: number): void {
    if (this.open) this.open.refetches = Math.max(this.open.refetches, refetches);
  }

  matched(): void {
    this.close("recovered");
  }

  gaveUp(): void {
    this.close("still_stale");
  }

  /** The room is watched no more. */
  forget(): void {
    this.open = undefined;
    this.made.clear();
  }

  /** Counts late information that was not applied. */
  droppedInfo(roomId: string, kind: DroppedKind, details: DroppedDetails): void {
    if (!this.isFirst(`${kind}:${details.epoch ?? "-"}`)) return;
    this.deps.trackDropped(compactProps({ roomId, kind, pipeline: "hls", ...details }));
  }

  private close(outcome: "recovered" | "still_stale"): void {
    const entry = this.open;
    this.open = undefined;
    if (!entry?.refetches || !this.isFirst(`${entry.epoch}`)) return;
    const { since, epoch, ...rest } = entry;
    const staleMs = Math.max(0, Date.now() - since);
    this.deps.report(compactProps({ ...rest, recordEpoch: epoch, staleMs, outcome }));
  }

  private isFirst(report: string): boolean {
    if (this.made.has(report)) return false;
    this.made.add(report);
    return true;
  }
}

export const sharedStaleSourceTracker = new StaleSourceTracker({
  report: (payload) => sendWebrtcTelemetryReport("stale_source", payload),
  trackDropped: (properties) => mixpanelService.track(MixpanelEvent.PlaybackStaleInfoDropped, properties),
});
