import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { pageVisibility } from "../../platform/pageVisibility";
import type { StreamRecord } from "../../stores/streamRecord";
import { PresentedFrameLog } from "../../webrtc/frames/presentedFrameLog";
import { PtsTracker } from "../../webrtc/frames/ptsTracker";
import { JanusSession } from "../../webrtc/janusSession";
import type { FirstPictureSnapshot } from "./firstPictureTracker";
import { decideUnhealthyReason, RESUME_GAP_MS, type UnhealthyReason } from "./health";
import { JanusSubscriber, type JanusSubscriberEvents } from "./janusSubscriber";
import { WebRTCStatsReporter } from "./stats/webrtcStatsReporter";

export interface JanusViewerClientEvents
  extends Omit<JanusSubscriberEvents, "stream-connected" | "fatal-error"> {
  connected: undefined;
  /** The client is of no use any more; its owner builds another one. */
  disconnected: undefined;
  reconnecting: { attempt: number };
  reconnected: undefined;
  /** With each look at what arrives. */
  "stats-updated": { streamId: string | null; stats: RTCStatsReport };
  /** The file time of the latest frame received. */
  sourcePTS: number;
  sourcePTSCleared: undefined;
}

/** Everything a page needs to watch one live room. It judges its own health but never repairs itself. */
export class JanusViewerClient extends LoggedEventEmitter<JanusViewerClientEvents> {
  readonly createdAt = performance.now();
  readonly displayedFrames = new PresentedFrameLog();
  private readonly session = new JanusSession({ onReconnectRejoin: () => this.subscriber.rejoin() });
  private readonly pts = new PtsTracker({
    onSourcePTS: (pts) => this.emit("sourcePTS", pts),
    onSourcePTSCleared: () => this.emit("sourcePTSCleared"),
  });
  private readonly subscriber = new JanusSubscriber(this.session, { pts: this.pts });
  private readonly stats = new WebRTCStatsReporter({
    getPeerConnection: () => this.subscriber.getPeerConnection(),
    getStream: () => this.subscriber.getStream(),
    getRoomId: () => this.roomId,
    getWsUrl: () => this.session.getWsUrl(),
    getBwe: () => ({
      estimate: this.bweEstimate,
      ackedRate: this.bweAckedRate,
      lossRatio: this.bweLossRatio,
      activeSubstream: this.activeSubstream,
    }),
    onResolutionChange: (width, height) => {
      const stream = this.getStream();
      if (stream) Object.assign(stream, { width, height });
    },
  });
  /** The latest look at what arrives, which all readers share. */
  latestStats: RTCStatsReport | null = null;
  private isDisconnecting = false;
  private mediaReleased = false;
  private lastHealthCheckAt = 0;

  constructor() {
    super("JanusClient");
    const { session, subscriber } = this;
    session.on("connected", () => this.emit("connected"));
    session.on("reconnecting", (attempt) => this.emit("reconnecting", attempt));
    session.on("reconnected", () => this.emit("reconnected"));
    session.on("disconnected", () => {
      this.emit("disconnected");
      this.releaseMedia();
    });
    subscriber.on("streamUpdated", () => this.emit("streamUpdated"));
    subscriber.on("stream-blocked", (blocked) => this.emit("stream-blocked", blocked));
    subscriber.on("publisher-joined", (publisher) => this.emit("publisher-joined", publisher));
    subscriber.on("layer-changed", (layer) => this.emit("layer-changed", layer));
    subscriber.on("bwe-update", (estimate) => this.emit("bwe-update", estimate));
    subscriber.on("error", (error) => this.emit("error", error));
    subscriber.on("stream-connected", () => this.stats.start());
    this.on("stats-updated", ({ stats }) => subscriber.probe.probeFreshness(stats));
    this.on("stats-updated", ({ stats }) => this.stats.take(stats));
    subscriber.on("fatal-error", () => this.disconnect());
  }

  static getEmptyStream(): StreamRecord {
    return {
      id: null,
      mediaStream: null,
      isConnecting: false,
      isLoading: false,
      hasVideo: false,
      hasAudio: false,
    };
  }

  connect(serverUrl: string, token: string): Promise<void> {
    this.isDisconnecting = false;
    return this.session.connect(serverUrl, token);
  }

  updateToken(token: string): void {
    this.session.updateToken(token);
  }

  joinRoom(roomId: string, pin?: string, roomDisplayName?: string, viewerId?: string): Promise<void> {
    return this.subscriber.joinRoom(roomId, pin, roomDisplayName, viewerId);
  }

  subscribe(feedId: number, name?: string): Promise<void> {
    return this.subscriber.subscribe(feedId, name);
  }

  isConnected(): boolean {
    return this.session.isConnected();
  }

  isHealthy(): boolean {
    return this.unhealthyReason() === null;
  }

  /** All that is known of what arrives follows from these looks. To be awaited before a verdict: media can have come back. */
  lookAtMedia = async (): Promise<void> => {
    const { subscriber } = this;
    if (subscriber.probe.hasGivenUp) return;
    const connection = subscriber.getPeerConnection();
    const stats = await this.getStats();
    const stream = this.getStream();
    // Another feed may have taken the place of this one meanwhile.
    if (!stats || !stream || connection !== subscriber.getPeerConnection()) return;
    this.latestStats = stats;
    this.emit("stats-updated", { streamId: stream.id, stats });
  };

  unhealthyReason(now = performance.now()): UnhealthyReason | null {
    // Timers this late were held up with the rest of the page.
    if (this.lastHealthCheckAt > 0 && now - this.lastHealthCheckAt > RESUME_GAP_MS) {
      pageVisibility.notePageResume(now);
    }
    this.lastHealthCheckAt = now;
    return decideUnhealthyReason({
      now,
      createdAt: this.createdAt,
      isConnected: this.isConnected(),
      isPageActive: !pageVisibility.isPageInactive(now),
      stream: this.getStream(),
      activity: this.subscriber,
    });
  }

  getStream(): StreamRecord | null {
    return this.subscriber.getStream();
  }

  get roomId(): string {
    return this.subscriber.roomId;
  }
  /** @public */
  get roomDisplayName(): string | undefined {
    return this.subscriber.roomDisplayName;
  }
  get bweEstimate(): number {
    return this.subscriber.bweEstimate;
  }
  get bweAckedRate(): number {
    return this.subscriber.bweAckedRate;
  }
  get bweLossRatio(): number {
    return this.subscriber.bweLossRatio;
  }
  get activeSubstream(): number {
    return this.subscriber.activeSubstream;
  }
  get activeTemplayer(): number {
    return this.subscriber.activeTemplayer;
  }

  getLastSourcePTS = () => this.pts.getLastSourcePTS();
  getLastDisplayedPTS = () => this.pts.getLastDisplayedPTS();
  setLastDisplayedPTS = (pts: number | null) => this.pts.setLastDisplayedPTS(pts);
  getLastDisplayedFps = () => this.pts.getLastDisplayedFps();
  setLastDisplayedFps = (fps: number | null) => this.pts.setLastDisplayedFps(fps);
  lookupForRtp = (rtp: number) => this.pts.lookupForRtp(rtp);
  lookupPtsForRtp = (rtp: number) => this.pts.lookupPtsForRtp(rtp);
  lookupFpsForRtp = (rtp: number) => this.pts.lookupFpsForRtp(rtp);
  lookupNearestForRtp = (rtp: number, tolerance: number) => this.pts.lookupNearestForRtp(rtp, tolerance);

  firstPictureSnapshot(): Omit<FirstPictureSnapshot, "connected"> {
    return this.subscriber.firstPictureSnapshot();
  }

  async getStats(): Promise<RTCStatsReport | null> {
    try {
      return await this.stats.getStats();
    } catch (error) {
      console.error("[WebRTCStatsReporter] Failed to get stats:", error);
      this.subscriber.probe.noteFailedReading();
      return null;
    }
  }

  isReportingStats(): boolean {
    return this.stats.isRunning();
  }

  releaseMedia(): void {
    this.stats.stop();
    if (this.mediaReleased) return;
    this.mediaReleased = true;
    this.subscriber.dispose();
    this.pts.dispose();
  }

  disconnect(): void {
    if (this.isDisconnecting) return;
    this.isDisconnecting = true;
    this.releaseMedia();
    this.session.disconnect();
    this.isDisconnecting = false;
  }
}
