import {
  createIceFilterConfig,
  decideTrickleCandidate,
  filterSdpCandidates,
  type IceFilterConfig,
} from "../../../shared/iceCandidateFilter";
import type { CrashBreadcrumb } from "../core/crashReporter";
import { createLogger } from "../core/logging";
import { addBreadcrumb } from "../core/sentry";

const log = createLogger("StreamingBridge");

export interface GaFilterPayload {
  gaIp?: unknown;
  enabled?: unknown;
}

/** Applies the accelerator's filter to what the gateway sends during one start, and leaves one trace of a fallback. */
export class PublisherIceFilter {
  private readonly config: IceFilterConfig;
  private hasFallenBack = false;

  constructor(
    payload: GaFilterPayload | undefined,
    private readonly roomId: string,
    userId: string | undefined,
  ) {
    this.config = createIceFilterConfig("publisher", payload);
    const { enabled, gaIp, role } = this.config;
    if (!enabled) return;
    this.leaveBreadcrumb("info", `GA ICE filter activated (${role})`, { role, roomId, userId });
    log.info(`[GA-filter] Publisher filter active for room ${roomId} (GA IP ${gaIp})`);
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
    if (this.hasFallenBack) return false;
    this.hasFallenBack = true;
    this.leaveBreadcrumb(
      "warning",
      "GA ICE filter: publisher fell back to direct IP (no GA candidate present)",
      { ...context, roomId: this.roomId },
    );
    return true;
  }

  private leaveBreadcrumb(
    level: CrashBreadcrumb["level"],
    message: string,
    data: Record<string, unknown>,
  ): void {
    try {
      const { gaIp } = this.config;
      addBreadcrumb({ category: "janus.ice-filter", level, message, data: { gaIp, ...data } });
    } catch {
      // A crash report without this trace is better than a publish that fails over it.
    }
  }
}
