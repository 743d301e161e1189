import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { delay } from "../../lib/delay";
import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import type { StreamRecord } from "../../stores/streamRecord";
import { StreamMode } from "../../stores/vocabulary";
import { getGaFilterConfig, logGaIceFilterActivated } from "../../webrtc/iceCandidateFilter";
import { attachVideoRoomPlugin } from "../../webrtc/janusHandle";
import type { GatewayMessage, TrickledCandidate } from "../../webrtc/janusMessages";
import { janusRegionFromUrl } from "../../webrtc/janusRegion";
import type { JanusSession, JanusSessionEvents } from "../../webrtc/janusSession";
import type { FirstPictureSnapshot } from "./firstPictureTracker";
import { decodeFreezeProps, reportViewerBlack } from "./frameReports";
import { type MediaActivity, MediaProbe } from "./mediaProbe";
import { ReceivingConnection } from "./receivingConnection";
import {
  askVideoRoom,
  NoPublisherError,
  parseParticipants,
  parsePluginNotice,
  VideoRoomRefusal,
} from "./videoRoomMessages";
import { waitForLiveTrack } from "./waitForLiveTrack";

/** In the gateway's units of 10 ms. */
const PLAYOUT_DELAY = { min_delay: 50, max_delay: 60 } as const;
const JITTER_BUFFER_TARGET_MS = 10 * PLAYOUT_DELAY.min_delay;
const NO_SUCH_ROOM = 426;
const SUCCESSOR_POLL_MS = 1_000;

export interface JanusSubscriberEvents {
  /** The record or one of its flags changed. */
  streamUpdated: undefined;
  "stream-connected": { roomId: string; streamId: string | null; feedId: number };
  "stream-blocked": { roomId: string; streamId: string | null };
  "publisher-joined": { feedId: number; displayName: string | undefined };
  "layer-changed": { substream: number; templayer: number; bweEstimate: number };
  "bwe-update": { estimate: number };
  error: Error;
  /** Follows an error that only a new client can recover from. */
  "fatal-error": undefined;
}

export interface JanusSubscriberDeps {
  pts: { attach(receiver: RTCRtpReceiver): void };
}

/** The viewer's end of one live stream. It never reconnects: whatever is beyond repair ends its session. */
export class JanusSubscriber extends LoggedEventEmitter<JanusSubscriberEvents> implements MediaActivity {
  roomId = "";
  bweEstimate = 0;
  bweAckedRate = 0;
  bweLossRatio = 0;
  activeSubstream = -1;
  activeTemplayer = -1;
  roomDisplayName: string | undefined;
  private viewerId: string | undefined;
  private pin: string | undefined;
  private stream: StreamRecord | null = null;
  private subscription: ReceivingConnection | null = null;
  private nextHandle: Promise<number> | null = null;
  private listHandle: number | undefined;
  /** The subscription whose presenter is looked for. */
  private silent: ReceivingConnection | null = null;
  private isSubscribing = false;
  private isDisposing = false;
  readonly probe = new MediaProbe({
    isVideoMuted: () => this.stream?.mediaStream?.getVideoTracks()[0]?.muted ?? true,
    onDecodeFreeze: (freeze) =>
      mixpanelService.track(MixpanelEvent.MeetingRoomDecodeFreeze, {
        roomId: this.roomId,
        streamId: this.stream?.id,
        ...decodeFreezeProps(freeze),
      }),
    onBlackFrame: (black) =>
      reportViewerBlack(black, {
        attemptId: this.subscription?.telemetry.attemptId,
        roomId: this.roomId,
        publisherId: this.stream?.publisherId,
        serverUrl: this.session.getServerUrl(),
      }),
  });

  constructor(
    private readonly session: JanusSession,
    private readonly deps: JanusSubscriberDeps,
  ) {
    super("JanusSubscriber");
    session.on("event", ({ data }) => this.handlePluginEvent(data));
    session.on("webrtcup", ({ handleId }) => this.handleWebrtcup(handleId));
    session.on("hangup", (hangup) => this.handleHangup(hangup));
    session.on("trickle", ({ handleId, candidate }) => void this.handleTrickle(handleId, candidate));
    session.on("media", (media) => this.handleMedia(media));
  }

  getStream(): StreamRecord | null {
    return this.stream;
  }

  getPeerConnection(): RTCPeerConnection | null {
    return this.subscription?.connection ?? null;
  }

  get mediaConnectedAt(): number {
    return this.probe.mediaConnectedAt;
  }
  get lastInboundActivityAt(): number {
    return this.probe.lastInboundActivityAt;
  }
  get lastDecodeActivityAt(): number {
    return this.probe.lastDecodeActivityAt;
  }
  get hasVideoInbound(): boolean {
    return this.probe.hasVideoInbound;
  }

  firstPictureSnapshot(): Omit<FirstPictureSnapshot, "connected"> {
    const iceState = this.getPeerConnection()?.iceConnectionState;
    const janusRegion = janusRegionFromUrl(this.session.getServerUrl());
    const { lastInboundBytes, lastFramesDecoded } = this.probe;
    return {
      bytesReceived: lastInboundBytes,
      framesDecoded: lastFramesDecoded,
      ...(iceState && { iceState }),
      ...(janusRegion && { janusRegion }),
    };
  }

  async joinRoom(roomId: string, pin?: string, roomDisplayName?: string, viewerId?: string): Promise<void> {
    this.roomId = roomId;
    this.pin = pin;
    this.roomDisplayName = roomDisplayName;
    this.viewerId = viewerId;
    await this.rejoin();
  }

  async rejoin(): Promise<void> {
    // Requested together with the list: every round trip to the gateway delays the first frame.
    this.nextHandle = this.attachHandle();
    this.nextHandle.catch(() => {});
    this.listHandle = await this.attachHandle();
    const participants = parseParticipants(await this.askPlugin(this.listHandle, this.listRequest()));
    const publishers = participants.filter(({ publisher }) => publisher);
    if (publishers.length === 0) {
      this.failForGood(new NoPublisherError(this.roomId, participants.length));
      return;
    }
    for (const { id, display } of publishers) {
      await this.subscribe(id, this.roomDisplayName || display || "");
    }
  }

  private listRequest() {
    return { request: "listparticipants", room: Number(this.roomId) };
  }

  /**
   * The gateway only reports that the feed went silent. A presenter whose connection dropped often returns at once,
   * with a new feed, which takes a new client.
   */
  private async awaitSuccessor(subscription: ReceivingConnection): Promise<void> {
    this.silent = subscription;
    const isWaiting = () => this.subscription === subscription && this.silent === subscription;
    while (isWaiting() && this.listHandle !== undefined) {
      const reply = await askVideoRoom(
        this.session,
        this.sessionId(),
        this.listHandle,
        this.listRequest(),
      ).catch(() => undefined);
      // If the gateway cannot be queried there is no successor to find: the missing media ends this client soon.
      if (!reply || !isWaiting()) return;
      const isBack = parseParticipants(reply).some(
        ({ id, publisher }) => publisher && id !== subscription.feedId,
      );
      if (isBack) {
        this.session.triggerReconnect();
        return;
      }
      await delay(SUCCESSOR_POLL_MS);
    }
  }

  async subscribe(feedId: number, publisherName = ""): Promise<void> {
    if (this.isSubscribing || this.isDisposing || this.session.isDisconnecting()) return;
    if (this.subscription?.feedId === feedId) return;
    this.isSubscribing = true;
    this.probe.stopFreshnessProbe();
    try {
      await this._doSubscribe(feedId, publisherName);
    } finally {
      this.isSubscribing = false;
    }
  }

  private async _doSubscribe(feedId: number, publisherName: string): Promise<void> {
    this.leaveFeed();
    const { roomId, session } = this;
    const record: StreamRecord = {
      id: String(feedId),
      roomId,
      feedId,
      publisherId: String(feedId),
      publisherName,
      mediaStream: new MediaStream(),
      hasVideo: false,
      hasAudio: false,
      isConnecting: true,
      isLoading: false,
      wsUrl: session.getWsUrl(),
      type: StreamMode.WebRTC,
    };
    const handle = this.nextHandle ?? this.attachHandle();
    this.nextHandle = null;
    // Requested before the page draws the record, which would delay the first frame.
    const joining = handle.then((handleId) => this.askForOffer(handleId, feedId));
    joining.catch(() => {});
    this.updateStream(record);
    mixpanelService.track(MixpanelEvent.MeetingRoomStreamConnecting, {
      roomId,
      streamId: record.id,
      publisherId: record.publisherId,
      publisherName,
    });

    const handleId = await handle;
    if (this.isDisposing) return;
    const subscription = this.openConnection(record, feedId);
    this.subscription = subscription;
    subscription.subscriberHandleId = handleId;
    const [{ jsep: offer }, iceFilter] = await Promise.all([joining, getGaFilterConfig("subscriber")]);
    if (this.subscription !== subscription) return;
    subscription.iceFilter = iceFilter;
    logGaIceFilterActivated(iceFilter, { roomId, feedId, wsUrl: session.getWsUrl() });
    if (!offer) {
      console.warn("[JanusSubscriber] No offer in join response!");
      return;
    }
    await subscription.answer(offer.sdp, (description) =>
      this.askPlugin(handleId, { request: "start" }, description),
    );
  }

  private askForOffer(handleId: number, feedId: number): Promise<GatewayMessage> {
    return this.askPlugin(handleId, {
      request: "join",
      room: Number(this.roomId),
      ptype: "subscriber",
      streams: [{ feed: feedId, ...PLAYOUT_DELAY }],
      ...(this.pin && { pin: this.pin }),
      ...(this.viewerId && { display: this.viewerId }),
    });
  }

  private openConnection(record: StreamRecord, feedId: number): ReceivingConnection {
    const { roomId, session } = this;
    const subscription: ReceivingConnection = new ReceivingConnection(feedId, session, roomId, {
      onTrack: (event) => this.handleTrack(subscription, record, event),
      onLost: () => session.triggerReconnect(),
      onConnected: () => this.probe.noteConnected(),
      onFailed: () => {
        console.error(`[JanusSubscriber] Connection of feed ${feedId} failed`);
        this.emit("stream-blocked", { streamId: record.id, roomId });
        mixpanelService.track(MixpanelEvent.MeetingRoomStreamBlocked, {
          roomId,
          streamId: record.id,
          reason: "connection_failed",
        });
      },
    });
    return subscription;
  }

  private prepareReceiver(receiver: RTCRtpReceiver): void {
    if (receiver.track.kind === "video") this.deps.pts.attach(receiver);
    try {
      (receiver as { jitterBufferTarget?: number | null }).jitterBufferTarget = JITTER_BUFFER_TARGET_MS;
    } catch {
      // Some browsers refuse a target; they keep their own.
    }
  }

  private handleTrack(
    subscription: ReceivingConnection,
    record: StreamRecord,
    { receiver, streams: [mediaStream] }: RTCTrackEvent,
  ): void {
    this.prepareReceiver(receiver);
    if (!mediaStream) {
      console.warn("[JanusSubscriber] ⚠️ No streams in track event!");
      this.trackMediaError("no_streams");
      return;
    }
    // Each track has its event, and the first one brings the whole stream.
    if (this.stream?.mediaStream === mediaStream) return;
    this.updateStream({
      ...record,
      mediaStream,
      hasVideo: mediaStream.getVideoTracks().length > 0,
      hasAudio: mediaStream.getAudioTracks().length > 0,
      isConnecting: this.stream?.isConnecting ?? true,
      isLoading: true,
    });
    this.maybeMarkStreamConnected();
    const [video] = mediaStream.getVideoTracks();
    if (!video) {
      this.changeStream({ isLoading: false });
      return;
    }
    waitForLiveTrack(video, subscription.signal, (isLive) => {
      if (!isLive) this.trackMediaError("track_not_live_15s");
      this.changeStream({ isLoading: false });
    });
  }

  /** The track and the gateway's notice come in either order. */
  private maybeMarkStreamConnected(): void {
    const { stream, subscription, roomId } = this;
    const hasTrack = Boolean(stream?.hasVideo || stream?.hasAudio);
    if (!subscription?.isMediaUp || !stream?.isConnecting || !hasTrack) return;
    this.changeStream({ isConnecting: false });
    this.emit("stream-connected", { roomId, streamId: stream.id, feedId: subscription.feedId });
  }

  private handlePluginEvent(data: Record<string, unknown>): void {
    const notice = parsePluginNotice(data);
    for (const { id, display } of notice.publishers ?? []) {
      this.emit("publisher-joined", { feedId: id, displayName: display });
      this.subscribe(id, display || this.roomDisplayName || "").catch((error: unknown) =>
        console.error("[JanusSubscriber] Auto-subscribe failed:", error),
      );
    }
    this.activeSubstream = notice.substream ?? this.activeSubstream;
    this.activeTemplayer = notice.temporal ?? this.activeTemplayer;
    this.bweEstimate = notice.bwe_estimate ?? this.bweEstimate;
    this.bweAckedRate = notice.bwe_acked ?? this.bweAckedRate;
    this.bweLossRatio = notice.bwe_loss ?? this.bweLossRatio;
    if (notice.substream !== undefined || notice.temporal !== undefined) {
      this.emit("layer-changed", {
        substream: this.activeSubstream,
        templayer: this.activeTemplayer,
        bweEstimate: this.bweEstimate,
      });
    }
    if (notice.bwe_estimate !== undefined) this.emit("bwe-update", { estimate: notice.bwe_estimate });
    const { subscription } = this;
    if (notice.streams?.some((one) => one.active)) this.silent = null;
    else if (notice.streams?.length && subscription && subscription !== this.silent) {
      void this.awaitSuccessor(subscription);
    }
    if (notice.leaving !== undefined && notice.leaving === subscription?.feedId) {
      this.endSubscription();
      this.updateStream(null);
      this.failForGood(new Error(`Publisher left room ${this.roomId}`));
    }
  }

  private handleWebrtcup(handleId: number | undefined): void {
    const { subscription } = this;
    if (!subscription || handleId === undefined || handleId !== subscription.subscriberHandleId) return;
    subscription.isMediaUp = true;
    void subscription.telemetry.onMediaConfirmed();
    this.maybeMarkStreamConnected();
  }

  private handleHangup({ handleId, reason }: JanusSessionEvents["hangup"]): void {
    const { subscription } = this;
    if (!subscription || handleId === undefined || handleId !== subscription.subscriberHandleId) return;
    void subscription.telemetry.fail({ message: `Janus hangup: ${reason || "unknown"}` });
    // Before the media counters are reset: a stream that has played is connected anew at once.
    this.session.triggerReconnect();
    this.endSubscription();
    this.updateStream(null);
  }

  private async handleTrickle(handleId: number | undefined, candidate: TrickledCandidate): Promise<void> {
    const { subscription } = this;
    if (!subscription || handleId === undefined || handleId !== subscription.subscriberHandleId) {
      console.warn("[JanusSubscriber] ⚠️ Trickle candidate for unknown handle:", handleId);
      return;
    }
    await subscription.addCandidate(candidate);
  }

  private handleMedia({ handleId, mediaType, receiving }: JanusSessionEvents["media"]): void {
    if (handleId === undefined || handleId !== this.subscription?.subscriberHandleId) return;
    this.trackMediaError(
      receiving ? "media_resumed" : "media_stopped",
      mediaType === "audio" ? "audio" : "video",
    );
  }

  private sessionId(): number {
    const sessionId = this.session.getSessionId();
    if (sessionId === null) throw new Error("[JanusSubscriber] No session ID");
    return sessionId;
  }

  private attachHandle(): Promise<number> {
    const opaqueId = this.viewerId && `${this.viewerId}|${this.roomId}`;
    return attachVideoRoomPlugin(this.session, this.sessionId(), opaqueId);
  }

  private async askPlugin(
    handleId: number,
    body: Record<string, unknown>,
    jsep?: RTCSessionDescription | null,
  ): Promise<GatewayMessage> {
    try {
      return await askVideoRoom(this.session, this.sessionId(), handleId, body, jsep);
    } catch (error) {
      if (error instanceof VideoRoomRefusal && error.code === NO_SUCH_ROOM) this.failForGood(error);
      throw error;
    }
  }

  private failForGood(error: Error): void {
    this.emit("error", error);
    this.emit("fatal-error");
  }

  private updateStream(stream: StreamRecord | null): void {
    this.stream = stream;
    this.emit("streamUpdated");
  }

  private changeStream(change: Partial<StreamRecord>): void {
    if (this.stream) this.updateStream({ ...this.stream, ...change });
  }

  private trackMediaError(error: string, mediaType: "audio" | "video" = "video"): void {
    mixpanelService.track(MixpanelEvent.MeetingRoomMediaError, { roomId: this.roomId, error, mediaType });
  }

  /** A feed that is replaced would go on arriving on its own handle. */
  private leaveFeed(): void {
    const handleId = this.subscription?.subscriberHandleId;
    this.endSubscription();
    if (handleId === undefined) return;
    this.session.send({ janus: "detach", session_id: this.sessionId(), handle_id: handleId });
  }

  private endSubscription(): void {
    this.probe.stopFreshnessProbe();
    const { subscription } = this;
    if (!subscription) return;
    this.subscription = null;
    subscription.close();
  }

  dispose(): void {
    this.isDisposing = true;
    this.endSubscription();
    this.stream = null;
  }
}
