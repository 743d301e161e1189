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

export interface JanusViewerClientEvents extends Pick<JanusSubscriberEvents, "streamUpdated" | "error"> {
  /** The client is of no use any more; its owner builds another one. */
  disconnected: undefined;
  /** With each look at what arrives. */
  "stats-updated": RTCStatsReport;
}

/** Everything a page needs to watch one live room. It judges its own health but never repairs itself. */
export class JanusViewerClient extends LoggedEventEmitter<JanusViewerClientEvents> {
  readonly createdAt = performance.now();
  readonly displayedFrames = new PresentedFrameLog();
  readonly pts = new PtsTracker();
  private readonly session = new JanusSession();
  private readonly subscriber = new JanusSubscriber(this.session, this.pts);
  private readonly stats = new WebRTCStatsReporter({
    getStream: () => this.subscriber.getStream(),
    getBwe: () => this.subscriber.bwe,
  });
  private lastHealthCheckAt = 0;

  constructor() {
    super("JanusClient");
    const { session, subscriber } = this;
    session.on("disconnected", () => {
      this.emit("disconnected");
      this.releaseMedia();
    });
    subscriber.on("streamUpdated", () => this.emit("streamUpdated"));
    subscriber.on("stream-connected", () => this.stats.start());
    subscriber.on("error", (error) => {
      this.emit("error", error);
      this.disconnect();
    });
    this.on("stats-updated", (stats) => subscriber.probe.take(stats));
    this.on("stats-updated", (stats) => this.stats.take(stats));
  }

  connect(serverUrl: string, token: string): Promise<void> {
    return this.session.connect(serverUrl, token);
  }

  updateToken(token: string): void {
    this.session.updateToken(token);
  }

  joinRoom(roomId: string, pin?: string, roomDisplayName?: string, viewerId?: string): Promise<void> {
    return this.subscriber.joinRoom(roomId, pin, roomDisplayName, viewerId);
  }

  isConnected(): boolean {
    return this.session.isConnected();
  }

  /** All that is known of what arrives follows from these looks. To be awaited before a verdict: media can have come back. */
  lookAtMedia = async (): Promise<void> => {
    const { subscriber } = this;
    const connection = subscriber.getPeerConnection();
    const stats = await this.readStats();
    // Another feed may have taken the place of this one meanwhile.
    if (stats && this.getStream() && connection === subscriber.getPeerConnection())
      this.emit("stats-updated", stats);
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
      activity: this.subscriber.probe.activity,
    });
  }

  getStream(): StreamRecord | null {
    return this.subscriber.getStream();
  }

  get roomId(): string {
    return this.subscriber.roomId;
  }

  firstPictureSnapshot(): Omit<FirstPictureSnapshot, "connected"> {
    return this.subscriber.firstPictureSnapshot();
  }

  private async readStats(): Promise<RTCStatsReport | null> {
    try {
      return (await this.subscriber.getPeerConnection()?.getStats()) ?? null;
    } catch (error) {
      console.error("[WebRTCStatsReporter] Failed to get stats:", error);
      return null;
    }
  }

  private releaseMedia(): void {
    this.stats.stop();
    this.subscriber.dispose();
    this.pts.dispose();
  }

  disconnect(): void {
    this.releaseMedia();
    this.session.disconnect();
  }
}
