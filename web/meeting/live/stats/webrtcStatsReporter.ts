import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { receivedMediaAtom } from "../../../stores/meetingRoomState";
import { sharedStore } from "../../../stores/sharedStore";
import type { StreamRecord } from "../../../stores/streamRecord";
import { janusRegionFromUrl } from "../../../webrtc/janusRegion";
import { type Counters, counterProps, describeReception, receptionProgress } from "./webrtcStatsProps";

const DEFAULT_PERIOD_MS = 30_000;

export interface WebRTCStatsReporterDeps {
  getPeerConnection(): RTCPeerConnection | null;
  getStream(): StreamRecord | null;
  getRoomId(): string;
  getWsUrl(): string;
  getBwe(): { estimate: number; ackedRate: number; lossRatio: number; activeSubstream: number };
  onResolutionChange(width: number, height: number): void;
  onStatsUpdate(update: { streamId: string | null; stats: RTCStatsReport }): void;
}

export type ReportOutcome = "closed" | "skipped" | "frozen" | "sent";

/** Reports a live stream's receive statistics twice a minute, until it stops arriving. */
export class WebRTCStatsReporter {
  /** A page watches one live stream at a time. */
  private static running: WebRTCStatsReporter | null = null;
  private timer: ReturnType<typeof setInterval> | undefined;
  private startedAt = 0;
  private lastSentAt = 0;
  private lastCounters: Counters | undefined;
  private lastProgress: { bytes: number; frames: number } | undefined;
  private isBusy = false;

  constructor(private readonly deps: WebRTCStatsReporterDeps) {}

  isRunning(): boolean {
    return this.timer !== undefined;
  }

  start(periodMs = DEFAULT_PERIOD_MS): void {
    clearInterval(this.timer);
    const { running } = WebRTCStatsReporter;
    if (running && running !== this) {
      console.warn("[WebRTCStatsReporter] another reporter was still running — stopping it");
      running.stop();
    }
    WebRTCStatsReporter.running = this;
    this.startedAt = Date.now();
    this.lastCounters = undefined;
    this.lastProgress = undefined;
    this.timer = setInterval(() => void this.tick(), periodMs);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    if (WebRTCStatsReporter.running === this) WebRTCStatsReporter.running = null;
    this.startedAt = 0;
    this.lastCounters = undefined;
    this.lastProgress = undefined;
  }

  private openConnection(): RTCPeerConnection | null {
    const connection = this.deps.getPeerConnection();
    const state = connection?.connectionState;
    return state === "closed" || state === "failed" ? null : connection;
  }

  private async tick(): Promise<void> {
    if (this.isBusy) return;
    const { timer } = this;
    this.isBusy = true;
    try {
      if (!this.openConnection()) {
        this.stop();
        return;
      }
      const stream = this.deps.getStream();
      if (!stream) return;
      const outcome = await this.report();
      if (timer !== this.timer) return;
      if (outcome === "closed" || outcome === "frozen") {
        this.stop();
        return;
      }
      const stats = await this.getStats();
      if (stats && timer === this.timer) this.deps.onStatsUpdate({ streamId: stream.id, stats });
    } finally {
      this.isBusy = false;
    }
  }

  async getStats(): Promise<RTCStatsReport | null> {
    try {
      return (await this.deps.getPeerConnection()?.getStats()) ?? null;
    } catch (error) {
      console.error("[WebRTCStatsReporter] Failed to get stats:", error);
      return null;
    }
  }

  async report(): Promise<ReportOutcome> {
    if (!this.openConnection()) return "closed";
    try {
      const stream = this.deps.getStream();
      const stats = stream && (await this.getStats());
      if (!stats) return "skipped";
      const progress = receptionProgress(stats);
      const { lastProgress } = this;
      if (lastProgress && progress.bytes <= lastProgress.bytes && progress.frames <= lastProgress.frames) {
        console.warn("[WebRTCStatsReporter] stats stopped changing — stopping");
        return "frozen";
      }
      this.lastProgress = progress;
      this.send(stream, stats);
      return "sent";
    } catch (error) {
      console.error("[WebRTCStatsReporter] Failed to report WebRTC stats:", error);
      return "skipped";
    }
  }

  private send(stream: StreamRecord, stats: RTCStatsReport): void {
    const now = Date.now();
    const { counters, bytesReceived, props } = describeReception(stats);
    const { frameWidth, frameHeight } = props;
    if (typeof frameWidth === "number" && typeof frameHeight === "number") {
      this.deps.onResolutionChange(frameWidth, frameHeight);
    }
    const durationSeconds = this.startedAt > 0 ? (now - this.startedAt) / 1000 : 0;
    const hasBitrate = this.lastSentAt > 0 && durationSeconds > 0;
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
      streamWidth: stream.width,
      streamHeight: stream.height,
      timestampStart: this.startedAt,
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
    this.lastSentAt = now;
    this.lastCounters = counters;
  }
}
