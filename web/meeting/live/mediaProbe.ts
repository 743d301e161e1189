import {
  BLACK_DETECTOR_INITIAL,
  type BlackReport,
  pendingBlackReport,
  stepBlackFrameDetector,
} from "../../analytics/connection-telemetry/blackFrameDetector";
import {
  type SelectedPairRecord,
  selectedCandidatePair,
} from "../../analytics/connection-telemetry/candidatePairs";
import { counter, mediaKindOf, type StatsEntry, statsEntries } from "../../analytics/statsReport";
import { pageVisibility } from "../../platform/pageVisibility";

export const PROBE_INTERVAL_MS = 2_000;
const STALE_AFTER_MS = 5_000;
const MAX_FAILED_READS = 3;

export interface DecodeFreeze {
  decodeStalledForMs: number;
  video: StatsEntry;
}

export interface BlackFrame {
  report: BlackReport;
  pair?: SelectedPairRecord | null;
  video?: StatsEntry;
}

export interface MediaProbeDeps {
  /** Nothing while there is no connection. */
  readStats(): Promise<RTCStatsReport> | undefined;
  isVideoMuted(): boolean;
  onDecodeFreeze(freeze: DecodeFreeze): void;
  onBlackFrame(black: BlackFrame): void;
}

/** Times of `performance.now()`, which no clock that is set can move; 0 for what has not happened yet. */
export interface MediaActivity {
  mediaConnectedAt: number;
  /** The latest look at the counters. */
  lookedAt: number;
  lastInboundActivityAt: number;
  lastDecodeActivityAt: number;
  hasVideoInbound: boolean;
  bytesReceived: number;
  framesDecoded: number;
}

const NO_ACTIVITY: MediaActivity = {
  mediaConnectedAt: 0,
  lookedAt: 0,
  lastInboundActivityAt: 0,
  lastDecodeActivityAt: 0,
  hasVideoInbound: false,
  bytesReceived: 0,
  framesDecoded: 0,
};

/** Sees by the connection's counters whether media still arrives and is still decoded. */
export class MediaProbe {
  activity: MediaActivity = { ...NO_ACTIVITY };
  private timer: ReturnType<typeof setInterval> | undefined;
  private stopListening = () => {};
  private isReading = false;
  private failedReads = 0;
  private isFreezeReported = false;
  private flow = BLACK_DETECTOR_INITIAL;
  private lastVideo: StatsEntry | undefined;

  constructor(private readonly deps: MediaProbeDeps) {}

  noteConnected(): void {
    this.activity.mediaConnectedAt ||= performance.now();
  }

  start(): void {
    if (this.timer !== undefined) return;
    this.failedReads = 0;
    const read = () => void this.read();
    this.timer = setInterval(read, PROBE_INTERVAL_MS);
    this.stopListening = pageVisibility.onPageResume(read);
  }

  /** Reads the counters before the next interval. */
  async look(): Promise<void> {
    if (this.timer !== undefined) await this.read();
  }

  stop(): void {
    const owed = pendingBlackReport(this.flow, performance.now());
    if (owed) this.deps.onBlackFrame({ report: owed, video: this.lastVideo });
    this.halt();
    this.activity = { ...NO_ACTIVITY };
    this.isFreezeReported = false;
    this.failedReads = 0;
    this.flow = BLACK_DETECTOR_INITIAL;
    this.lastVideo = undefined;
  }

  private halt(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.stopListening();
    this.stopListening = () => {};
  }

  private async read(): Promise<void> {
    const reading = this.isReading ? undefined : this.deps.readStats();
    if (!reading) return;
    this.isReading = true;
    const { timer } = this;
    try {
      const report = await reading;
      if (timer !== this.timer) return;
      this.failedReads = 0;
      this.judge(report, performance.now());
    } catch {
      this.failedReads += 1;
      if (this.failedReads >= MAX_FAILED_READS && timer === this.timer) this.halt();
    } finally {
      this.isReading = false;
      this.activity.lookedAt = performance.now();
    }
  }

  private judge(report: RTCStatsReport, now: number): void {
    const { activity } = this;
    const inbound = statsEntries(report).filter(({ type }) => type === "inbound-rtp");
    const videos = inbound.filter((entry) => mediaKindOf(entry) === "video");
    const video = videos.at(-1);
    const bytesReceived = inbound.reduce((sum, entry) => sum + counter(entry.bytesReceived), 0);
    const framesDecoded = videos.reduce((sum, entry) => sum + counter(entry.framesDecoded), 0);

    if (bytesReceived > activity.bytesReceived) {
      activity.bytesReceived = bytesReceived;
      activity.lastInboundActivityAt = now;
    }
    activity.hasVideoInbound = video !== undefined;
    if (pageVisibility.isPageHidden()) this.flow = BLACK_DETECTOR_INITIAL;
    else if (video) this.watchForBlack(report, video, now);
    if (!video) return;

    this.lastVideo = video;
    if (framesDecoded > activity.framesDecoded) {
      activity.framesDecoded = framesDecoded;
      activity.lastDecodeActivityAt = now;
      this.isFreezeReported = false;
    }
    const decodeStalledForMs = Math.round(now - activity.lastDecodeActivityAt);
    const isFrozen =
      now - activity.lastInboundActivityAt <= STALE_AFTER_MS &&
      activity.lastDecodeActivityAt > 0 &&
      decodeStalledForMs > STALE_AFTER_MS;
    if (!isFrozen || this.isFreezeReported) return;
    this.isFreezeReported = true;
    this.deps.onDecodeFreeze({ decodeStalledForMs, video });
  }

  private watchForBlack(stats: RTCStatsReport, video: StatsEntry, now: number): void {
    const { state, report } = stepBlackFrameDetector(this.flow, {
      atMs: now,
      bytesReceived: counter(video.bytesReceived),
      framesDecoded: counter(video.framesDecoded),
      renderedWidth: this.deps.isVideoMuted() ? 0 : counter(video.frameWidth),
      packetsLost: counter(video.packetsLost),
      packetsReceived: counter(video.packetsReceived),
    });
    this.flow = state;
    if (report) this.deps.onBlackFrame({ report, pair: selectedCandidatePair(stats), video });
  }
}
