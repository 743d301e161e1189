import type { EnginePublisherStats, StreamingStatus } from "../../../src/shared/streamingStatus";
import { ConnectionStatus } from "../../stores/vocabulary";

const STATS_INTERVAL_MS = 30_000;

const twoDecimals = (value: number | undefined) =>
  value === undefined ? undefined : Math.round(value * 100) / 100;
const whole = (value: number | undefined) => (value === undefined ? undefined : Math.round(value));

function statsProps(stats: EnginePublisherStats) {
  return {
    fps: whole(stats.actualFps),
    frameWidth: stats.frameWidth,
    frameHeight: stats.frameHeight,
    targetBitrate: whole(stats.targetBitrateBps),
    actualBitrate: whole(stats.actualBitrateBps),
    framesEncoded: stats.framesEncoded,
    keyFramesEncoded: stats.keyFramesEncoded,
    avgQp: whole(stats.avgQp),
    qualityLimitationReason: stats.qualityLimitationReason,
    cpuLimitedPct: twoDecimals(stats.cpuLimitedPct),
    bwLimitedPct: twoDecimals(stats.bwLimitedPct),
    encodeTimeMs: twoDecimals(stats.encodeTimeMs),
    encoderImplementation: stats.encoderImplementation,
    hardwareEncoder: stats.hardwareEncoder,
    nackCount: stats.nackCount,
    pliCount: stats.pliCount,
    firCount: stats.firCount,
    retransmittedBytes: stats.retransmittedBytes,
  };
}

export interface StatsWindowDeps {
  /** Asked once, when a publish is first sampled. */
  target: () => { roomId: string; serverUrl: string };
  report: (props: Record<string, unknown>) => void;
}

/** Thins the encoder's samples out to one report in 30 s. */
export function createPublisherStatsWindow({ target, report }: StatsWindowDeps) {
  let open: { startedAt: number; reportedAt: number; roomId: string; serverUrl: string } | undefined;

  return ({ publishers, publisherStats }: StreamingStatus, now = Date.now()): void => {
    if (publishers?.janus !== ConnectionStatus.Publishing || !publisherStats) {
      open = undefined;
      return;
    }
    open ??= { startedAt: now, reportedAt: now, ...target() };
    if (now - open.reportedAt < STATS_INTERVAL_MS) return;
    open.reportedAt = now;
    report({
      roomId: open.roomId,
      serverUrl: open.serverUrl,
      ...statsProps(publisherStats),
      timestampStart: open.startedAt,
      duration: Math.round((now - open.startedAt) / 1000),
    });
  };
}
