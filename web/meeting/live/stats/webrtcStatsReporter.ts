import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { receivedMediaAtom } from "../../../stores/meetingRoomState";
import { sharedStore } from "../../../stores/sharedStore";
import type { StreamRecord } from "../../../stores/streamRecord";
import { janusRegionFromUrl } from "../../../webrtc/janusRegion";
import { PROBE_INTERVAL_MS } from "../mediaProbe";
import { type Counters, counterProps, describeReception, receptionProgress } from "./webrtcStatsProps";

const DEFAULT_PERIOD_MS = 30_000;
const CLOSED_STATES: readonly RTCPeerConnectionState[] = ["closed", "failed"];

export interface WebRTCStatsReporterDeps {
  getPeerConnection(): Pick<RTCPeerConnection, "connectionState" | "getStats"> | null;
  getStream(): StreamRecord | null;
  getRoomId(): string;
  getWsUrl(): string;
  getBwe(): { estimate: number; ackedRate: number; lossRatio: number; activeSubstream: number };
  onResolutionChange(width: number, height: number): void;
}

type ReportOutcome = "closed" | "skipped" | "frozen" | "sent";

/** Reports a live stream's receive statistics twice a minute, until it stops arriving. */
export class WebRTCStatsReporter {
  /** A page watches one live stream at a time. */
  private static running: WebRTCStatsReporter | null = null;
  private timestampStart = 0;
  private lastStatsReport = 0;
  /** Looks at what arrives until the next report. */
  private looksLeft = 0;
  private looksPerReport = 0;
  private lastCounters: Counters | undefined;
  private lastProgress: { bytes: number; frames: number } | undefined;

  constructor(private readonly deps: WebRTCStatsReporterDeps) {}

  isRunning(): boolean {
    return this.timestampStart > 0;
  }

  start(periodMs = DEFAULT_PERIOD_MS): void {
    this.stop();
    if (WebRTCStatsReporter.running) {
      console.warn("[WebRTCStatsReporter] another reporter was still running — stopping it");
      WebRTCStatsReporter.running.stop();
    }
    WebRTCStatsReporter.running = this;
    this.timestampStart = Date.now();
    this.looksPerReport = Math.round(periodMs / PROBE_INTERVAL_MS);
    this.looksLeft = this.looksPerReport;
  }

  stop(): void {
    if (WebRTCStatsReporter.running === this) WebRTCStatsReporter.running = null;
    this.timestampStart = 0;
    this.lastStatsReport = 0;
    this.lastCounters = undefined;
    this.lastProgress = undefined;
  }

  /** Rejects when the connection can't be read; null without one. */
  async getStats(): Promise<RTCStatsReport | null> {
    return (await this.deps.getPeerConnection()?.getStats()) ?? null;
  }

  /** Takes each look at what arrives, and reports some of them. */
  take(stats: RTCStatsReport): void {
    if (!this.isRunning()) return;
    this.looksLeft -= 1;
    if (this.looksLeft > 0) return;
    this.looksLeft = this.looksPerReport;
    const outcome = this.report(stats);
    if (outcome === "closed" || outcome === "frozen") this.stop();
  }

  report(stats: RTCStatsReport): ReportOutcome {
    const connection = this.deps.getPeerConnection();
    if (!connection || CLOSED_STATES.includes(connection.connectionState)) return "closed";
    const stream = this.deps.getStream();
    if (!stream) return "skipped";
    const progress = receptionProgress(stats);
    const { lastProgress } = this;
    if (lastProgress && progress.bytes <= lastProgress.bytes && progress.frames <= lastProgress.frames) {
      console.warn("[WebRTCStatsReporter] stats stopped changing — stopping");
      return "frozen";
    }
    this.lastProgress = progress;
    try {
      this.send(stream, stats);
      return "sent";
    } catch (error) {
      console.error("[WebRTCStatsReporter] Failed to report WebRTC stats:", error);
      return "skipped";
    }
  }

  private send(stream: StreamRecord, stats: RTCStatsReport): void {
    const { counters, bytesReceived, props } = describeReception(stats);
    const { frameWidth, frameHeight } = props;
    if (typeof frameWidth === "number" && typeof frameHeight === "number") {
      this.deps.onResolutionChange(frameWidth, frameHeight);
    }
    const durationSeconds = (Date.now() - this.timestampStart) / 1000;
    const hasBitrate = this.lastStatsReport > 0 && durationSeconds > 0;
    const roomId = this.deps.getRoomId();
    const wsUrl = this.deps.getWsUrl();
    const { estimate, ackedRate, lossRatio, activeSubstream } = this.deps.getBwe();
    const received = sharedStore.get(receivedMediaAtom);
    const media = received?.roomId === roomId ? received.media : undefined;
    mixpanelService.track(MixpanelEvent.MeetingRoomWebRTCStats, {
      roomId,
      streamId: stream.id,
      publisherId: stream.publisherId,
      publisherName: stream.publisherName,
      ...props,
      bitrate: hasBitrate ? Math.round((bytesReceived * 8) / durationSeconds) : 0,
      serverUrl: wsUrl,
      janusRegion: janusRegionFromUrl(wsUrl),
      // The event carries the size under both names.
      streamWidth: props.frameWidth,
      streamHeight: props.frameHeight,
      timestampStart: this.timestampStart,
      duration: durationSeconds,
      bweEstimate: estimate,
      bweAckedRate: ackedRate,
      bweLossRatio: Math.round(lossRatio * 10_000) / 10_000,
      activeSubstream,
      ...counterProps(counters, this.lastCounters),
      ...(media && {
        receivedBitDepth: media.received.video?.bitDepth,
        receivedColorTransfer: media.received.video?.transfer,
        screenHdr: media.screenHdr,
        toneMap: media.toneMap,
      }),
    });
    this.lastStatsReport = Date.now();
    this.lastCounters = counters;
  }
}
