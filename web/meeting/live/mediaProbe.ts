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
import { counter, lastOf, type StatsEntry, statsEntries } from "../../analytics/statsReport";
import { pageVisibility } from "../../platform/pageVisibility";
import { receptionProgress } from "./stats/webrtcStatsProps";

/** Between two looks at what arrives. */
export const PROBE_INTERVAL_MS = 2_000;
const STALE_AFTER_MS = 5_000;
const MAX_FAILED_READINGS = 3;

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
  isVideoMuted(): boolean;
  onDecodeFreeze(freeze: DecodeFreeze): void;
  onBlackFrame(black: BlackFrame): void;
}

/** Times of `performance.now()`, which no clock that is set can move; 0 for what has not happened yet. */
export interface MediaActivity {
  readonly mediaConnectedAt: number;
  readonly lastInboundActivityAt: number;
  readonly lastDecodeActivityAt: number;
  readonly hasVideoInbound: boolean;
}

/** Sees by the connection's counters whether media still arrives and is still decoded. */
export class MediaProbe implements MediaActivity {
  lastInboundBytes = 0;
  lastFramesDecoded = 0;
  private _mediaConnectedAt = 0;
  private _lastInboundActivityAt = 0;
  private _lastDecodeActivityAt = 0;
  private _hasVideoInbound = false;
  private freezeReported = false;
  private viewerFlow = BLACK_DETECTOR_INITIAL;
  private lastVideo: StatsEntry | undefined;
  /** Readings of the counters that failed in a row. */
  private freshnessProbeErrorCount = 0;

  constructor(private readonly deps: MediaProbeDeps) {}

  get mediaConnectedAt(): number {
    return this._mediaConnectedAt;
  }
  get lastInboundActivityAt(): number {
    return this._lastInboundActivityAt;
  }
  get lastDecodeActivityAt(): number {
    return this._lastDecodeActivityAt;
  }
  get hasVideoInbound(): boolean {
    return this._hasVideoInbound;
  }

  noteConnected(): void {
    this._mediaConnectedAt ||= performance.now();
  }

  /** The connection won't be read any more: as nothing seems to arrive, its client is replaced soon. */
  get hasGivenUp(): boolean {
    return this.freshnessProbeErrorCount >= MAX_FAILED_READINGS;
  }

  noteFailedReading(): void {
    this.freshnessProbeErrorCount += 1;
  }

  stopFreshnessProbe(): void {
    this.flushViewerBlack();
    this.lastInboundBytes = 0;
    this.lastFramesDecoded = 0;
    this._mediaConnectedAt = 0;
    this._lastInboundActivityAt = 0;
    this._lastDecodeActivityAt = 0;
    this._hasVideoInbound = false;
    this.freezeReported = false;
    this.viewerFlow = BLACK_DETECTOR_INITIAL;
    this.lastVideo = undefined;
    this.freshnessProbeErrorCount = 0;
  }

  private flushViewerBlack(): void {
    const owed = pendingBlackReport(this.viewerFlow, performance.now());
    if (owed) this.deps.onBlackFrame({ report: owed, video: this.lastVideo });
  }

  probeFreshness(report: RTCStatsReport, now = performance.now()): void {
    this.freshnessProbeErrorCount = 0;
    const video = lastOf(statsEntries(report), "inbound-rtp", "video");
    const { bytes: bytesReceived, frames: framesDecoded } = receptionProgress(report);

    if (bytesReceived > this.lastInboundBytes) {
      this.lastInboundBytes = bytesReceived;
      this._lastInboundActivityAt = now;
    }
    this._hasVideoInbound = video !== undefined;
    if (pageVisibility.isPageHidden()) this.viewerFlow = BLACK_DETECTOR_INITIAL;
    else if (video) this.trackViewerFlow(report, video, now);
    if (!video) return;

    this.lastVideo = video;
    if (framesDecoded > this.lastFramesDecoded) {
      this.lastFramesDecoded = framesDecoded;
      this._lastDecodeActivityAt = now;
      this.freezeReported = false;
    }
    const decodeStalledForMs = Math.round(now - this._lastDecodeActivityAt);
    const isFrozen =
      now - this._lastInboundActivityAt <= STALE_AFTER_MS &&
      this._lastDecodeActivityAt > 0 &&
      decodeStalledForMs > STALE_AFTER_MS;
    if (!isFrozen || this.freezeReported) return;
    this.freezeReported = true;
    this.deps.onDecodeFreeze({ decodeStalledForMs, video });
  }

  private trackViewerFlow(stats: RTCStatsReport, video: StatsEntry, now: number): void {
    const { state, report } = stepBlackFrameDetector(this.viewerFlow, {
      atMs: now,
      bytesReceived: counter(video.bytesReceived),
      framesDecoded: counter(video.framesDecoded),
      renderedWidth: this.deps.isVideoMuted() ? 0 : counter(video.frameWidth),
      packetsLost: counter(video.packetsLost),
      packetsReceived: counter(video.packetsReceived),
    });
    this.viewerFlow = state;
    if (report) this.deps.onBlackFrame({ report, pair: selectedCandidatePair(stats), video });
  }
}
