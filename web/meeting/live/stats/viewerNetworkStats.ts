import { counter, lastOf, type StatsSource, statsEntries } from "../../../analytics/statsReport";
import type { ViewerStats } from "../../../stores/meetingRoomState";
import { codecTableFromStats } from "./codecTable";
import { lossRatio, roundTripMs } from "./webrtcStatsProps";

export interface ViewerNetworkStats {
  /** Milliseconds. */
  rtt: number;
  /** 0 to 1, since the connection began. */
  packetLoss: number;
  /** 0 to 1, since the sample before. */
  recentPacketLoss?: number;
  /** Bits per second. */
  bitrate: number;
  fps: number;
  /** Milliseconds. */
  jitter: number;
  frameWidth?: number;
  frameHeight?: number;
  videoCodec?: string;
  videoFmtp?: string;
  audioCodec?: string;
  audioChannels?: number;
  audioSampleRate?: number;
  audioBitrate?: number;
}

export interface WebrtcStatsSnapshot {
  bytesReceived: number;
  timestamp: number;
  packetsReceived: number;
  packetsLost: number;
  audioBytesReceived: number;
  audioTimestamp: number;
}

const toRatio = (value: number) => Math.min(1, Math.max(0, value));

function bitsPerSecond(bytes: number, elapsedMs: number): number {
  return elapsedMs > 0 && bytes >= 0 ? (bytes * 8) / (elapsedMs / 1000) : 0;
}

interface NetworkReading {
  stats: ViewerNetworkStats;
  snapshot: WebrtcStatsSnapshot;
}

/** Null for a client that hasn't looked yet. */
export function extractWebrtcStats(
  { latestStats }: { latestStats: StatsSource | null },
  previous?: WebrtcStatsSnapshot,
): NetworkReading | null {
  try {
    return latestStats ? readNetworkStats(latestStats, previous) : null;
  } catch (error) {
    console.error("[webrtcStats] Failed to extract stats:", error);
    return null;
  }
}

function readNetworkStats(report: StatsSource, previous?: WebrtcStatsSnapshot): NetworkReading | null {
  const entries = statsEntries(report);
  const codecs = codecTableFromStats(report);
  const video = lastOf(entries, "inbound-rtp", "video") ?? {};
  const audio = lastOf(entries, "inbound-rtp", "audio") ?? {};
  const videoCodec = codecs.get(String(video.codecId));
  const audioCodec = codecs.get(String(audio.codecId));
  const snapshot: WebrtcStatsSnapshot = {
    bytesReceived: counter(video.bytesReceived),
    timestamp: counter(video.timestamp),
    packetsReceived: counter(video.packetsReceived),
    packetsLost: counter(video.packetsLost),
    audioBytesReceived: counter(audio.bytesReceived),
    audioTimestamp: counter(audio.timestamp),
  };
  const rtt = roundTripMs(entries);
  const fps = counter(video.framesPerSecond);
  if (!(rtt > 0 || fps > 0 || snapshot.bytesReceived > 0)) return null;

  const stats: ViewerNetworkStats = {
    rtt: Math.round(rtt),
    packetLoss: toRatio(lossRatio(video)),
    bitrate: 0,
    fps: Math.round(fps),
    jitter: Math.round(counter(video.jitter) * 1000),
    frameWidth: counter(video.frameWidth) || undefined,
    frameHeight: counter(video.frameHeight) || undefined,
    videoCodec: videoCodec?.mimeType,
    videoFmtp: videoCodec?.fmtp,
    audioCodec: audioCodec?.mimeType,
    audioChannels: audioCodec?.channels,
    audioSampleRate: audioCodec?.clockRate,
  };
  if (previous) {
    const received = Math.max(0, snapshot.packetsReceived - previous.packetsReceived);
    const lost = Math.max(0, snapshot.packetsLost - previous.packetsLost);
    stats.recentPacketLoss = received + lost > 0 ? toRatio(lost / (received + lost)) : 0;
    stats.bitrate = Math.round(
      bitsPerSecond(snapshot.bytesReceived - previous.bytesReceived, snapshot.timestamp - previous.timestamp),
    );
    stats.audioBitrate = Math.round(
      bitsPerSecond(
        snapshot.audioBytesReceived - previous.audioBytesReceived,
        snapshot.audioTimestamp - previous.audioTimestamp,
      ),
    );
  }
  return { stats, snapshot };
}

export function viewerStatsSummary(stats: ViewerNetworkStats): ViewerStats {
  const { frameWidth: width, frameHeight: height } = stats;
  return {
    ...(width && height && { width, height }),
    bitrateKbps: Math.round(stats.bitrate / 1000),
    fps: stats.fps,
    rttMs: stats.rtt,
    lossPct: Math.round((stats.recentPacketLoss ?? 0) * 1000) / 10,
  };
}
