/*
 * Turns the connection's raw counters for outgoing video into the figures shown for the publisher.
 * Only the actual bitrate is measured between two samples; the averages and percentages cover
 * everything since the counters began. Missing optional fields become zero, an empty text or
 * "none".
 */
import type { EnginePublisherStats } from "../../src/shared/streamingStatus";

/** The statistics entries hold what the standard names; only the fields read here are typed. */
export interface OutboundVideo {
  timestamp: number;
  bytesSent: number;
  framesEncoded: number;
  framesPerSecond?: number;
  frameWidth?: number;
  frameHeight?: number;
  keyFramesEncoded?: number;
  qpSum?: number;
  totalEncodeTime?: number;
  qualityLimitationReason?: string;
  qualityLimitationDurations?: Record<string, number>;
  encoderImplementation?: string;
  nackCount?: number;
  pliCount?: number;
  firCount?: number;
  retransmittedBytesSent?: number;
}

export function publisherStats(
  now: OutboundVideo,
  before: OutboundVideo | undefined,
  targetBitrateBps: number,
): EnginePublisherStats {
  // Timestamps are in milliseconds. Without an earlier sample, or with the same one twice, the
  // bitrate is 0 instead of a division by zero. 250,000 bytes more after 2 s give 1,000,000 bit/s.
  const seconds = before ? (now.timestamp - before.timestamp) / 1000 : 0;
  const limited = now.qualityLimitationDurations ?? {};
  const total = Object.values(limited).reduce((sum, duration) => sum + duration, 0);
  // With 5 s limited by "cpu" and 15 s by "none", "cpu" has a share of 25 percent.
  const share = (reason: string) => (total > 0 ? (100 * (limited[reason] ?? 0)) / total : 0);
  // 6 s of encoding over 1,000 frames are 0.006 s each, reported below as 6 ms.
  const perFrame = (sum = 0) => (now.framesEncoded > 0 ? sum / now.framesEncoded : 0);
  return {
    actualFps: now.framesPerSecond ?? 0,
    frameWidth: now.frameWidth ?? 0,
    frameHeight: now.frameHeight ?? 0,
    targetBitrateBps,
    actualBitrateBps:
      before && seconds > 0 ? Math.round(((now.bytesSent - before.bytesSent) * 8) / seconds) : 0,
    framesEncoded: now.framesEncoded,
    keyFramesEncoded: now.keyFramesEncoded ?? 0,
    avgQp: perFrame(now.qpSum),
    qualityLimitationReason: now.qualityLimitationReason ?? "none",
    cpuLimitedPct: share("cpu"),
    bwLimitedPct: share("bandwidth"),
    encodeTimeMs: perFrame(now.totalEncodeTime) * 1000,
    encoderImplementation: now.encoderImplementation ?? "",
    hardwareEncoder: false,
    nackCount: now.nackCount ?? 0,
    pliCount: now.pliCount ?? 0,
    firCount: now.firCount ?? 0,
    retransmittedBytes: now.retransmittedBytesSent ?? 0,
  };
}
