import {
  createIceFilterConfig,
  decideTrickleCandidate,
  filterSdpCandidates,
  type IceFilterConfig,
} from "../../../shared/iceCandidateFilter";
import { createLogger } from "../core/logging";
import { breadcrumbFilterActivated, breadcrumbPublisherFallback } from "./iceFilterBreadcrumbs";

const log = createLogger("StreamingBridge");

export interface GaFilterPayload {
  gaIp?: unknown;
  enabled?: unknown;
}

/** Applies the accelerator's filter to what the gateway sends during one start, and leaves one trace of a fallback. */
export class PublisherIceFilter {
  private readonly config: IceFilterConfig;
  private _iceFilterFallbackLogged = false;

  constructor(
    payload: GaFilterPayload | undefined,
    private readonly roomId: string,
    userId: string | undefined,
  ) {
    this.config = createIceFilterConfig("publisher", payload);
    breadcrumbFilterActivated(this.config, { roomId, userId });
    if (!this.config.enabled) return;
    log.info(`[GA-filter] Publisher filter active for room ${roomId} (GA IP ${this.config.gaIp})`);
  }

  answerSdp(sdp: string): string {
    const filtered = filterSdpCandidates(sdp, this.config);
    if (
      filtered.fallback &&
      this.isFirstFallback({ phase: "initial-sdp", droppedCount: filtered.totalDropped })
    ) {
      log.warn("[GA-filter] Publisher SDP had no GA candidate; falling back to direct IP for this session");
    }
    return filtered.sdp;
  }

  keeps(candidateLine: string): boolean {
    const { keep, fallback } = decideTrickleCandidate(candidateLine, this.config);
    if (fallback) this.isFirstFallback({ phase: "trickle" });
    return keep;
  }

  private isFirstFallback(context: Record<string, unknown>): boolean {
    if (this._iceFilterFallbackLogged) return false;
    this._iceFilterFallbackLogged = true;
    breadcrumbPublisherFallback(this.config, { ...context, roomId: this.roomId });
    return true;
  }
}
