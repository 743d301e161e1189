import { withTimeout } from "../../../src/shared/withTimeout";
import type { WebrtcAttemptTelemetry } from "../../analytics/connectionTelemetry";
import { delay } from "../../lib/delay";
import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { attachIceTelemetry } from "../../webrtc/attachIceTelemetry";
import { attachVideoRoomPlugin, classifyJanusError } from "../../webrtc/janusHandle";
import type { GatewayMessage, GatewayRequest } from "../../webrtc/janusMessages";
import { hangupText, type JanusSession } from "../../webrtc/janusSession";
import { enableOpusStereo, injectStartBitrate } from "../../webrtc/sdpRules";
import { whenDescribed } from "../../webrtc/whenDescribed";
import {
  applyAudioRedPreference,
  applyCodecPreferences,
  applyOutboundAudioBitrate,
  applyOutboundVideoParams,
  type OutboundVideoOptions,
  probeFramesSent,
  senderOf,
} from "./senderSettings";

const ICE_WATCHDOG_MS = 20_000;
const HANGUP_TIMEOUT_MS = 10_000;
/** The gateway confirms a hangup before it has closed the agent. An agent made until then is closed in its place. */
const AGENT_CLOSE_MS = 500;
/** The video room's error for a codec that it doesn't allow. */
const INVALID_ELEMENT = 430;

export interface JoinParameters {
  roomId: string;
  pin?: string;
  displayName?: string;
  userId?: string;
}

export interface PublishOptions extends OutboundVideoOptions {
  videoStartBitrateBps?: number;
  preferredVideoCodecs?: readonly string[];
  /** Names the first supported one of them in the request; otherwise the room's order decides. */
  pinPreferredVideoCodec?: boolean;
  /** Called once the tracks are added, before the offer is made. */
  onSendersReady?(peerConnection: RTCPeerConnection): void;
}

export interface JanusPublisherEvents {
  joined: { roomId: string; feedId: number | null };
  published: { roomId: string; feedId: number | null };
  unpublished: undefined;
  hangup: { reason: string };
  "pc-state-change": { state: RTCPeerConnectionState };
  error: Error;
}

/** Publishes one local stream into a video room. */
export class JanusPublisher extends LoggedEventEmitter<JanusPublisherEvents> {
  private handleId: number | null = null;
  private peerConnection: RTCPeerConnection | null = null;
  private publisherFeedId: number | null = null;
  private roomId = "";
  private webrtcUpReceived = false;
  private iceCheckingTimer: ReturnType<typeof setTimeout> | undefined;
  private telemetry: WebrtcAttemptTelemetry | null = null;
  /** Set while a hangup is expected that this side asked for. */
  private onOwnHangup: (() => void) | null = null;

  constructor(private readonly session: JanusSession) {
    super("JanusPublisher");
    session.on("event", ({ data }) => this.handlePluginEvent(data));
    session.on("webrtcup", ({ handleId }) => {
      if (handleId !== this.handleId) return;
      this.webrtcUpReceived = true;
      void this.telemetry?.onMediaConfirmed();
      this.emit("published", { roomId: this.roomId, feedId: this.publisherFeedId });
    });
    session.on("hangup", ({ handleId, reason }) => {
      if (handleId === this.handleId) this.handleHangup(reason);
    });
    session.on("trickle", ({ handleId, candidate }) => {
      const { peerConnection } = this;
      if (!peerConnection || handleId !== this.handleId || candidate.completed) return;
      whenDescribed(peerConnection)
        .then(() => peerConnection.addIceCandidate(candidate))
        .catch((error: unknown) => {
          console.warn("[JanusPublisher] Failed to add remote ICE candidate:", error);
        });
    });
  }

  getPeerConnection(): RTCPeerConnection | null {
    return this.peerConnection;
  }

  /** The publisher's id in its room. */
  getFeedId(): number | null {
    return this.publisherFeedId;
  }

  /** Media has reached the gateway. */
  isPublishing(): boolean {
    return this.peerConnection !== null && this.webrtcUpReceived;
  }

  async joinRoom({ roomId, pin, displayName, userId }: JoinParameters): Promise<void> {
    const sessionId = this.requireSessionId();
    this.roomId = roomId;
    const opaqueId = userId ? `${userId}|${roomId}` : undefined;
    this.handleId = await attachVideoRoomPlugin(this.session, sessionId, opaqueId);
    const answer = await this.request({
      request: "join",
      room: Number.parseInt(roomId, 10),
      ptype: "publisher",
      ...(displayName && { display: displayName }),
      ...(pin && { pin }),
    });
    const data = answer.plugindata?.data;
    if (data?.videoroom !== "joined") {
      throw new Error(`[JanusPublisher] Unexpected join response: ${JSON.stringify(data)}`);
    }
    this.publisherFeedId = typeof data.id === "number" ? data.id : null;
    this.emit("joined", { roomId, feedId: this.publisherFeedId });
  }

  /** Resolves when the answer is applied, which is before media flows. */
  async publish(stream: MediaStream, options: PublishOptions = {}): Promise<void> {
    this.requireSessionId();
    if (this.handleId === null) throw new Error("[JanusPublisher] Must joinRoom() before publish()");
    if (this.peerConnection) throw new Error("[JanusPublisher] Already publishing — call unpublish() first");

    const connection = this.openPeerConnection();
    for (const track of stream.getTracks()) connection.addTrack(track, stream);
    try {
      options.onSendersReady?.(connection);
    } catch (error) {
      console.warn("[JanusPublisher] onSendersReady failed:", error);
    }
    const firstCodec = applyCodecPreferences(connection, options.preferredVideoCodecs);
    applyAudioRedPreference(connection);
    try {
      await this.negotiate(connection, options, options.pinPreferredVideoCodec ? firstCodec : undefined);
    } catch (error) {
      void this.telemetry?.fail(classifyJanusError(error));
      throw error;
    }
  }

  async setVideoBitrate(bps: number): Promise<void> {
    const sender = senderOf(this.peerConnection, "video");
    if (!sender || !this.hasHandle()) return;
    await this.request({ request: "configure", bitrate: bps });
    const parameters = sender.getParameters();
    const [encoding] = parameters.encodings ?? [];
    if (!encoding) return;
    encoding.maxBitrate = bps;
    await sender.setParameters(parameters);
  }

  /** Viewers see the new track without a new negotiation. Does nothing without a track of its kind. */
  async replaceVideoTrack(track: MediaStreamTrack): Promise<void> {
    await senderOf(this.peerConnection, "video")?.replaceTrack(track);
  }

  async replaceAudioTrack(track: MediaStreamTrack): Promise<void> {
    await senderOf(this.peerConnection, "audio")?.replaceTrack(track);
  }

  /** The video stops first: a silent gateway must not keep it going until the request times out. */
  async unpublish(): Promise<void> {
    this.endTelemetry();
    for (const sender of this.peerConnection?.getSenders() ?? []) sender.replaceTrack(null).catch(() => {});
    if (this.peerConnection && this.hasHandle() && this.session.isConnected()) {
      // The gateway confirms with a hangup.
      this.onOwnHangup ??= () => {};
      await this.request({ request: "unpublish" }).catch((error: unknown) => {
        console.warn("[JanusPublisher] Unpublish failed:", error);
      });
    }
    this.closePeerConnection();
    if (this.hasHandle()) this.emit("unpublished");
  }

  dispose(): void {
    this.endTelemetry();
    this.closePeerConnection();
    if (this.hasHandle() && this.session.isConnected()) {
      this.session.send(this.addressed({ janus: "message", body: { request: "leave" } }));
      this.session.send(this.addressed({ janus: "detach" }));
    }
    this.handleId = null;
    this.publisherFeedId = null;
    this.removeAllListeners();
  }

  private openPeerConnection(): RTCPeerConnection {
    const iceServers = this.session.getIceServers();
    const connection = new RTCPeerConnection({
      iceServers,
      iceTransportPolicy: "all",
      bundlePolicy: "max-bundle",
      rtcpMuxPolicy: "require",
    });
    this.peerConnection = connection;
    this.endTelemetry();
    this.telemetry = attachIceTelemetry(connection, {
      role: "publisher",
      roomId: this.roomId,
      serverUrl: this.session.getServerUrl(),
      iceServers,
    });
    connection.onicecandidate = ({ candidate }) =>
      this.session.send(this.addressed({ janus: "trickle", candidate: candidate ?? { completed: true } }));
    connection.onconnectionstatechange = () => {
      if (this.peerConnection !== connection) return;
      const state = connection.connectionState;
      this.emit("pc-state-change", { state });
      if (state === "failed") this.emit("error", new Error("Publisher PeerConnection failed"));
    };
    connection.oniceconnectionstatechange = () => {
      const state = connection.iceConnectionState;
      if (state === "connected" || state === "completed") clearTimeout(this.iceCheckingTimer);
    };
    this.iceCheckingTimer = setTimeout(() => {
      const state = connection.iceConnectionState;
      if (state === "checking" || state === "new") this.emit("error", new Error(`ICE stuck in ${state}`));
    }, ICE_WATCHDOG_MS);
    return connection;
  }

  private async negotiate(connection: RTCPeerConnection, options: PublishOptions, pinnedCodec?: string) {
    const offer = await connection.createOffer();
    const startKbps = (options.videoStartBitrateBps ?? 0) / 1000;
    const sdp = injectStartBitrate(enableOpusStereo(offer.sdp ?? ""), startKbps);
    await connection.setLocalDescription({ type: "offer", sdp });
    if (!connection.localDescription)
      throw new Error("[JanusPublisher] No local description after createOffer");
    this.telemetry?.markOffer();

    // The description is read each time: it holds the candidates found so far.
    const configure = (videocodec?: string) =>
      this.request(
        {
          request: "configure",
          audio: senderOf(connection, "audio") !== undefined,
          video: senderOf(connection, "video") !== undefined,
          bitrate: options.videoBitrateBps,
          videocodec,
        },
        connection.localDescription,
      );
    const isCurrent = () => this.peerConnection === connection;

    let answer = await configure(pinnedCodec);
    if (pinnedCodec && !answer.jsep && answer.plugindata?.data?.error_code === INVALID_ELEMENT) {
      console.info(
        `[JanusPublisher] Room refused video codec '${pinnedCodec}'; publishing with the room's own order`,
      );
      if (isCurrent()) await this.freeIceAgent();
      if (isCurrent()) answer = await configure();
    }
    if (!isCurrent()) return;
    if (!answer.jsep) {
      const { error_code: code, error = "" } = answer.plugindata?.data ?? {};
      const detail = code === undefined ? "" : ` (code: ${code}) ${error}`;
      throw new Error(`[JanusPublisher] No JSEP answer in configure response${detail}`);
    }
    await connection.setRemoteDescription(answer.jsep);
    await applyOutboundVideoParams(connection, options);
    await applyOutboundAudioBitrate(connection);
    probeFramesSent(connection, isCurrent);
  }

  /** A refused offer leaves an ICE agent on the handle, and the gateway takes no other offer while it exists. */
  private async freeIceAgent(): Promise<void> {
    const hungUp = new Promise<void>((resolve) => {
      this.onOwnHangup = resolve;
    });
    this.session.send(this.addressed({ janus: "hangup" }));
    try {
      await withTimeout(hungUp, HANGUP_TIMEOUT_MS, "Transaction 'hangup'");
    } finally {
      this.onOwnHangup = null;
    }
    await delay(AGENT_CLOSE_MS);
  }

  private handleHangup(reason: string): void {
    if (this.onOwnHangup) {
      this.onOwnHangup();
      return;
    }
    // Without a connection, this is the gateway confirming an unpublish.
    if (!this.peerConnection) return;
    void this.telemetry?.fail({ message: hangupText(reason) });
    this.closePeerConnection();
    this.emit("hangup", { reason });
  }

  private handlePluginEvent({ videoroom, unpublished, error_code: code, error }: Record<string, unknown>) {
    if (this.handleId === null || videoroom !== "event") return;
    if (unpublished === "ok") this.emit("unpublished");
    if (typeof code !== "number") return;
    const message = typeof error === "string" ? error : "";
    void this.telemetry?.fail({ janusError: { code, message } });
    this.emit("error", new Error(message || `Janus error ${code}`));
  }

  private closePeerConnection(): void {
    clearTimeout(this.iceCheckingTimer);
    this.peerConnection?.close();
    this.peerConnection = null;
    this.webrtcUpReceived = false;
    this.onOwnHangup?.();
    this.onOwnHangup = null;
  }

  private endTelemetry(): void {
    this.telemetry?.dispose();
    this.telemetry = null;
  }

  private requireSessionId(): number {
    const sessionId = this.session.getSessionId();
    if (sessionId === null) throw new Error("[JanusPublisher] No session ID");
    return sessionId;
  }

  private hasHandle(): boolean {
    return this.handleId !== null && this.session.getSessionId() !== null;
  }

  private addressed(message: GatewayRequest): GatewayRequest {
    const ids = {
      session_id: this.session.getSessionId() ?? undefined,
      handle_id: this.handleId ?? undefined,
    };
    return { ...message, ...ids };
  }

  private request(body: object, jsep?: RTCSessionDescription | null): Promise<GatewayMessage> {
    return this.session.sendTransaction(this.addressed({ janus: "message", body, ...(jsep && { jsep }) }));
  }
}
