import { parseCodecProfile, truncateTo255 } from "../../../analytics/codecDescription";
import type { EventProperties } from "../../../analytics/scrubEventProperties";
import {
  counter,
  lastOf,
  type StatsEntry,
  type StatsSource,
  statsEntries,
} from "../../../analytics/statsReport";
import { codecTableFromStats } from "./codecTable";

/** Counters since the connection began, reported both as they stand and as what the last period added. */
export const DELTA_COUNTERS = {
  freezeCount: "totalFreezeCount",
  framesDecoded: "totalFramesDecoded",
  framesDropped: "totalFramesDropped",
  keyFramesDecoded: "totalKeyFramesDecoded",
  pliCount: "totalPliCount",
  firCount: "totalFirCount",
  nackCount: "totalNackCount",
  packetsReceived: "totalPacketsReceived",
  packetsLost: "totalPacketsLost",
  freezesDurationMs: "totalFreezesDurationMs",
} as const;

export type CounterName = keyof typeof DELTA_COUNTERS;
export type Counters = Partial<Record<CounterName, number>>;

const round4 = (value: number) => Math.round(value * 10_000) / 10_000;

/** Milliseconds with one decimal. */
function averageMs(totalSeconds: unknown, count: unknown): number | undefined {
  if (typeof totalSeconds !== "number" || typeof count !== "number" || count <= 0) return undefined;
  return Math.round((totalSeconds / count) * 10_000) / 10;
}

export function lossRatio(entry: StatsEntry): number {
  const received = counter(entry.packetsReceived);
  const lost = counter(entry.packetsLost);
  return received > 0 ? lost / (received + lost) : 0;
}

export function roundTripMs(entries: readonly StatsEntry[]): number {
  const pair = entries.findLast(({ type, state }) => type === "candidate-pair" && state === "succeeded");
  return counter(pair?.currentRoundTripTime) * 1000;
}

/** Grows as long as anything arrives or is decoded. */
export function receptionProgress(report: StatsSource): { bytes: number; frames: number } {
  const inbound = statsEntries(report).filter(({ type }) => type === "inbound-rtp");
  return {
    bytes: inbound.reduce((sum, entry) => sum + counter(entry.bytesReceived), 0),
    frames: inbound.reduce((sum, entry) => sum + counter(entry.framesDecoded), 0),
  };
}

function describeJitterBuffer(video: StatsEntry): void {
  const { jitterBufferEmittedCount: count } = video;
  const delay = averageMs(video.jitterBufferDelay, count);
  if (delay === undefined) return;
  console.debug("[WebRTCStatsReporter] jitter buffer", {
    delayMs: delay,
    targetMs: averageMs(video.jitterBufferTargetDelay, count),
    minimumMs: averageMs(video.jitterBufferMinimumDelay, count),
    freezes: video.freezeCount,
    freezeSeconds: video.totalFreezesDuration,
  });
}

export interface ReceptionReading {
  counters: Counters;
  bytesReceived: number;
  props: EventProperties;
}

export function describeReception(report: StatsSource): ReceptionReading {
  const entries = statsEntries(report);
  const codecs = codecTableFromStats(report);
  const video = lastOf(entries, "inbound-rtp", "video") ?? {};
  const audio = lastOf(entries, "inbound-rtp", "audio") ?? {};
  const videoCodec = codecs.get(String(video.codecId));
  describeJitterBuffer(video);
  const samples = counter(audio.totalSamplesReceived);
  const freezes = video.totalFreezesDuration;
  const counters: Counters = {};
  for (const name of Object.keys(DELTA_COUNTERS) as CounterName[]) {
    const value = name === "freezesDurationMs" ? Number(freezes) * 1000 : video[name];
    if (typeof value === "number" && Number.isFinite(value)) counters[name] = Math.round(value);
  }
  return {
    counters,
    bytesReceived: counter(video.bytesReceived),
    props: {
      fps: Math.round(counter(video.framesPerSecond)),
      rtt: Math.round(roundTripMs(entries)),
      packetLoss: round4(lossRatio(video)),
      jitter: Math.round(counter(video.jitter) * 1000),
      totalBytesReceived: counter(video.bytesReceived),
      videoCodec: videoCodec?.name,
      decoderImplementation: video.decoderImplementation,
      powerEfficientDecoder: video.powerEfficientDecoder,
      frameWidth: video.frameWidth,
      frameHeight: video.frameHeight,
      videoProfile: videoCodec && parseCodecProfile(videoCodec.mimeType, videoCodec.fmtp).profile,
      videoFmtp: truncateTo255(videoCodec?.fmtp),
      jitterBufferDelayMs: averageMs(video.jitterBufferDelay, video.jitterBufferEmittedCount),
      jitterBufferTargetDelayMs: averageMs(video.jitterBufferTargetDelay, video.jitterBufferEmittedCount),
      avgDecodeTimeMs: averageMs(video.totalDecodeTime, video.framesDecoded),
      audioCodec: codecs.get(String(audio.codecId))?.name,
      audioConcealmentRatio:
        samples > 0 && typeof audio.concealedSamples === "number"
          ? round4(audio.concealedSamples / samples)
          : undefined,
    },
  };
}

/** A counter below its last value began anew. */
export function counterProps(counters: Counters, last: Counters = {}): EventProperties {
  const props: EventProperties = {};
  for (const [name, total] of Object.entries(DELTA_COUNTERS) as [CounterName, string][]) {
    const value = counters[name];
    if (value === undefined) continue;
    const before = last[name] ?? 0;
    props[name] = before <= value ? value - before : value;
    props[total] = value;
  }
  return props;
}
