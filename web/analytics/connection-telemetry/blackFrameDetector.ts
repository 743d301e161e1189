const BLACK_REPORT_AFTER_MS = 5_000;
const NETWORK_LOSS_THRESHOLD_PCT = 5;

export type BlackDetectorSample = {
  atMs: number;
  bytesReceived: number;
  framesDecoded: number;
  /** 0 while the track is muted. */
  renderedWidth: number;
  packetsLost?: number;
  packetsReceived?: number;
};

export type BlackDetectorState = {
  reported: boolean;
  last?: BlackDetectorSample;
  /** When bytes last arrived. */
  bytesAt?: number;
  blackSince?: number;
  blackReason?: "no_data" | "decode_render";
  /** The last sample before the video went black. */
  episodeStart?: BlackDetectorSample;
};

export type EpisodeNetworkStats = { packetLossPct?: number; bitrateKbps?: number };
export type BlackReport = EpisodeNetworkStats & {
  reason: "no_data" | "decode_render" | "network_loss";
  durationMs: number;
};

export const BLACK_DETECTOR_INITIAL: BlackDetectorState = { reported: false };

export function episodeNetworkStats(
  from: BlackDetectorSample | undefined,
  to: BlackDetectorSample,
): EpisodeNetworkStats {
  if (!from) return {};
  const stats: EpisodeNetworkStats = {};
  if (
    from.packetsLost !== undefined &&
    from.packetsReceived !== undefined &&
    to.packetsLost !== undefined &&
    to.packetsReceived !== undefined
  ) {
    const lost = Math.max(0, to.packetsLost - from.packetsLost);
    const received = Math.max(0, to.packetsReceived - from.packetsReceived);
    if (lost + received > 0) stats.packetLossPct = Math.round((lost / (lost + received)) * 1000) / 10;
  }
  const elapsedMs = to.atMs - from.atMs;
  const bytes = to.bytesReceived - from.bytesReceived;
  if (elapsedMs > 0 && bytes > 0) stats.bitrateKbps = Math.round((bytes * 8) / elapsedMs);
  return stats;
}

function reportOf(
  reason: "no_data" | "decode_render",
  durationMs: number,
  from: BlackDetectorSample | undefined,
  to: BlackDetectorSample,
): BlackReport {
  const stats = episodeNetworkStats(from, to);
  const lossy = (stats.packetLossPct ?? 0) > NETWORK_LOSS_THRESHOLD_PCT;
  return {
    reason: reason === "decode_render" && lossy ? "network_loss" : reason,
    durationMs: Math.round(durationMs),
    ...stats,
  };
}

/** Judges one reading of a viewer's statistics; reports each black episode once, when it has lasted. */
export function stepBlackFrameDetector(
  state: BlackDetectorState,
  sample: BlackDetectorSample,
): { state: BlackDetectorState; report?: BlackReport } {
  const { last } = state;
  if (!last) return { state: { ...state, last: sample, bytesAt: sample.atMs } };

  const bytesGrew = sample.bytesReceived > last.bytesReceived;
  const framesGrew = sample.framesDecoded > last.framesDecoded;
  const bytesBefore = state.bytesAt ?? last.atMs;
  const bytesAt = bytesGrew ? sample.atMs : bytesBefore;

  const noData = !bytesGrew && !framesGrew;
  if (!noData && framesGrew && sample.renderedWidth !== 0) {
    return { state: { reported: false, last: sample, bytesAt } };
  }

  const blackReason = noData ? "no_data" : "decode_render";
  const blackSince = state.blackSince ?? (noData ? bytesBefore : last.atMs);
  const episodeStart = state.episodeStart ?? last;
  const durationMs = sample.atMs - blackSince;
  const due = !state.reported && durationMs >= BLACK_REPORT_AFTER_MS;
  return {
    state: {
      reported: state.reported || due,
      last: sample,
      bytesAt,
      blackSince,
      blackReason,
      episodeStart,
    },
    ...(due && { report: reportOf(blackReason, durationMs, episodeStart, sample) }),
  };
}

/** The report still due when a viewer leaves during a black episode. */
export function pendingBlackReport(state: BlackDetectorState, now: number): BlackReport | undefined {
  const { reported, blackSince, blackReason, episodeStart, last } = state;
  if (reported || blackSince === undefined || !blackReason || !last) return undefined;
  const durationMs = now - blackSince;
  return durationMs < BLACK_REPORT_AFTER_MS
    ? undefined
    : reportOf(blackReason, durationMs, episodeStart, last);
}
