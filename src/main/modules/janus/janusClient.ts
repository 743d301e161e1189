import { VIDEO_CODEC } from "../core/constants";
import { createLogger } from "../core/logging";
import {
  GatewayConnection,
  type GatewayConnectionOptions,
  GatewayRefusal,
  generateTransactionId,
} from "./gatewayConnection";
import type { GatewayCandidate, GatewayMessage, SessionDescription } from "./janusMessages";
import { KeepAlive } from "./keepAlive";

const log = createLogger("JanusClient");

const VIDEO_ROOM = "janus.plugin.videoroom";
export const DEFAULT_DISPLAY_NAME = "Tessavon Quorvane";
const RECONNECT_JITTER = 0.3;
/** Grows with each attempt. */
const RECONNECT_DELAY_MS = 5_000;
const MAX_RECONNECT_ATTEMPTS = 10;
/** A dead connection has to be noticed before the media's own failure, some 15 s later, ends the publish. */
const KEEP_ALIVE_INTERVAL_MS = 3_000;
const CREATE = { janus: "create" };

export interface JanusClientConfig extends GatewayConnectionOptions {
  reconnectDelay?: number;
  /** Counted since the socket last opened. */
  maxReconnectAttempts?: number;
  keepAliveInterval?: number;
  isOnline(): boolean;
}

interface PluginHandle {
  id: number;
  plugin: string;
  opaqueId: string | undefined;
  /** Once the video room has let the publisher in. */
  publisherId?: number;
  privateId?: number;
}

/** The way back after a lost connection. */
type Recovery =
  | { phase: "waiting"; timer: NodeJS.Timeout }
  /** These requests fail with the attempt's socket; the owner's wait for the next one. */
  | { phase: "attempting"; requests: Set<object> };

/**
 * One publisher's session at the gateway. After an unexpected close it reconnects by itself and claims the session,
 * which the gateway keeps until it notices the loss, too. If that is over there, it has a new session without
 * handles: the owner attaches again.
 */
export class JanusClient extends GatewayConnection {
  /** Switched off by the owner before it lets the client go. */
  shouldReconnect = true;

  private sessionId: number | undefined;
  private readonly handles = new Map<number, PluginHandle>();
  private keepAlive: KeepAlive | undefined;
  private recovery: Recovery | undefined;
  private reconnectAttempts = 0;

  constructor(private readonly config: JanusClientConfig) {
    super(config);
  }

  /** Ends the client. Nothing opens a socket afterwards. */
  disconnect(): void {
    this.shouldReconnect = false;
    if (this.recovery?.phase === "waiting") clearTimeout(this.recovery.timer);
    this.forgetSession();
    this.letGo();
  }

  async createSession(request = CREATE): Promise<number> {
    const reply = await this.sendRequest(request);
    if (reply.janus !== "success" || !reply.data?.id) throw new Error("Failed to create session");
    this.keepSession(reply.data.id);
    return reply.data.id;
  }

  async destroySession(): Promise<void> {
    if (!this.sessionId) return;
    this.stopKeepAlive();
    await this.sendRequest({ janus: "destroy", session_id: this.sessionId });
    this.forgetSession();
  }

  async attach(plugin: string, opaqueId?: string): Promise<number> {
    const sessionId = this.sessionId ?? (await this.createSession());
    const reply = await this.sendRequest({
      janus: "attach",
      session_id: sessionId,
      plugin,
      ...(opaqueId && { opaque_id: opaqueId }),
    });
    const id = reply.janus === "success" ? reply.data?.id : undefined;
    if (!id) throw new Error("Failed to attach to plugin");
    this.handles.set(id, { id, plugin, opaqueId });
    return id;
  }

  /** A handle lives as long as its session, which can outlive a connection. */
  isAttached(handleId: number): boolean {
    return this.handles.has(handleId);
  }

  async detach(handleId: number): Promise<void> {
    if (!this.handles.has(handleId)) {
      log.debug(`Handle ${handleId} not found`);
      return;
    }
    await this.sendRequest({ janus: "detach", session_id: this.sessionId, handle_id: handleId });
    this.handles.delete(handleId);
  }

  /** Returns undefined, and sends nothing, for a handle that is not attached (any more). */
  async message(
    handleId: number,
    body: Record<string, unknown>,
    jsep?: SessionDescription,
  ): Promise<GatewayMessage | undefined> {
    if (!this.handles.has(handleId)) {
      log.debug(`Cannot send message - handle ${handleId} not found or invalid`);
      return undefined;
    }
    const address = { session_id: this.sessionId, handle_id: handleId };
    return this.sendRequest({ janus: "message", ...address, body, ...(jsep && { jsep }) });
  }

  trickle(handleId: number, candidate: GatewayCandidate): void {
    if (!this.handles.has(handleId)) return;
    const address = { session_id: this.sessionId, handle_id: handleId };
    const failureText = candidate.completed
      ? "Failed to send trickle complete:"
      : "Failed to send ICE candidate:";
    void this.sendAside({ janus: "trickle", ...address, candidate }, failureText);
  }

  trickleComplete(handleId: number): void {
    this.trickle(handleId, { completed: true });
  }

  async joinAsPublisher(handleId: number, roomId: string, displayName = DEFAULT_DISPLAY_NAME, pin?: string) {
    const reply = await this.message(handleId, {
      request: "join",
      room: Number(roomId),
      ptype: "publisher",
      display: displayName,
      ...(pin && { pin }),
    });
    const data = reply?.plugindata?.data;
    // A room that is gone stays gone: it ended with the service's consent.
    if (data?.error && data.error_code !== 426) {
      log.error(`Join error: ${data.error} (code: ${data.error_code})`);
    }
    return reply;
  }

  configurePublisher(handleId: number, offer: SessionDescription, audio = true, video = true) {
    return this.message(handleId, { request: "configure", audio, video, videocodec: VIDEO_CODEC }, offer);
  }

  requestKeyframe(handleId: number) {
    return this.message(handleId, { request: "configure", keyframe: true });
  }

  unpublish(handleId: number) {
    return this.message(handleId, { request: "unpublish" });
  }

  leave(handleId: number) {
    return this.message(handleId, { request: "leave" });
  }

  /** Nothing calls it: a room that the service has dropped must not come back. @public */
  async createRoom(handleId: number, roomId: string, options: Record<string, unknown> = {}) {
    const reply = await this.message(handleId, {
      request: "create",
      room: Number(roomId),
      permanent: false,
      is_private: false,
      publishers: 10,
      bitrate: 0,
      fir_freq: 0,
      audiocodec: "opus",
      videocodec: `${VIDEO_CODEC},av1`,
      description: `Room ${roomId}`,
      require_pvtid: false,
      ...options,
    });
    const data = reply?.plugindata?.data;
    if (data?.error) log.error(`Failed to create room: ${data.error} (code: ${data.error_code})`);
    return reply;
  }

  protected handleOpen(): void {
    this.reconnectAttempts = 0;
  }

  protected handleSignOfLife(): void {
    this.keepAlive?.heard();
  }

  protected handleClose(code: number): void {
    if (!this.recover() && this.config.isOnline()) this.emit("serverUnavailable", { code });
  }

  protected handleMessage(message: GatewayMessage): void {
    switch (message.janus) {
      case "success":
        // The late reply to a "create"; those to an "attach" name their session.
        if (message.data?.id && !message.session_id && !this.sessionId) this.keepSession(message.data.id);
        break;
      case "event":
        this.handleJanusEvent(message);
        break;
      case "webrtcup":
        log.info("WebRTC connection established");
        this.emit("webrtcup", message);
        break;
      case "media":
        log.debug(`Media ${message.type}: ${message.receiving ? "receiving" : "stopped"}`);
        this.emit("media", message);
        break;
      case "slowlink":
        log.warn(`Slow link: ${message.uplink ? "uplink" : "downlink"}`);
        this.emit("slowlink", message);
        break;
      case "hangup":
        log.info("Hangup");
        this.emit("hangup", message);
        break;
      case "detached":
        if (message.sender) this.handles.delete(message.sender);
        this.emit("detached", message);
        break;
      case "timeout":
        this.handleSessionTimeout(message);
        break;
      case "trickle":
        this.handleTrickle(message);
        break;
      case "ack":
        break;
      default:
        log.debug(`Unhandled message type: ${message.janus}`);
    }
  }

  private handleJanusEvent({ sender, plugindata, jsep }: GatewayMessage): void {
    const handle = sender === undefined ? undefined : this.handles.get(sender);
    if (!handle) {
      log.debug(`Event for unknown handle: ${sender}`);
      return;
    }
    const { id: handleId } = handle;
    const data = plugindata?.data;
    if (data) {
      this.emit("pluginEvent", { handleId, plugin: plugindata?.plugin, data, jsep });
      if (plugindata?.plugin === VIDEO_ROOM) {
        if (data.videoroom === "joined") {
          Object.assign(handle, { publisherId: data.id, privateId: data.private_id });
          this.emit("joined", { handleId, roomId: data.room, publisherId: data.id });
        } else if (data.videoroom === "event" && data.configured === "ok") {
          this.emit("configured", { handleId });
        } else if (data.videoroom === "event" && data.unpublished === "ok") {
          this.emit("unpublished", { handleId });
        } else if (data.videoroom === "destroyed") {
          this.emit("roomDestroyed", { handleId, roomId: data.room });
        }
      }
    }
    if (jsep) this.emit("jsep", { handleId, jsep });
  }

  private handleTrickle({ sender, candidate }: GatewayMessage): void {
    if (sender === undefined) return;
    if (candidate) this.emit("remoteCandidate", { handleId: sender, candidate });
    else if (candidate === null) this.emit("remoteCandidatesComplete", { handleId: sender });
  }

  /** Another session of this client can expire too: one whose "create" was answered after it was given up. */
  private handleSessionTimeout({ session_id }: GatewayMessage): void {
    if (!this.sessionId || session_id !== this.sessionId) return;
    log.warn("Janus session timeout, reconnecting");
    this.forgetSession();
    this.dropSocket();
    this.recover();
  }

  /** Returns false when the owner wants no other connection. */
  private recover(): boolean {
    this.stopKeepAlive();
    const { recovery } = this;
    // A failed attempt schedules the next one itself. Its request may still wait for a token.
    if (recovery?.phase === "attempting") this.failRequests(({ request }) => recovery.requests.has(request));
    else if (this.shouldReconnect) this.attemptReconnect();
    else return false;
    return true;
  }

  private attemptReconnect(): void {
    if (this.reconnectAttempts >= (this.config.maxReconnectAttempts ?? MAX_RECONNECT_ATTEMPTS)) {
      log.error("Max reconnection attempts reached");
      this.emit("reconnectFailed");
      return;
    }
    this.reconnectAttempts += 1;
    const base = (this.config.reconnectDelay ?? RECONNECT_DELAY_MS) * this.reconnectAttempts;
    const delayMs = Math.round(base + base * RECONNECT_JITTER * (Math.random() * 2 - 1));
    log.debug(`Reconnecting in ${delayMs}ms (attempt ${this.reconnectAttempts})`);
    this.recovery = { phase: "waiting", timer: setTimeout(() => void this.reconnect(), delayMs) };
  }

  private async reconnect(): Promise<void> {
    if (!this.shouldReconnect) return;
    const requests = new Set<object>();
    this.recovery = { phase: "attempting", requests };
    try {
      await this.connect();
      if (!(await this.claimSession(requests))) {
        const create = { ...CREATE };
        requests.add(create);
        await this.createSession(create);
      }
    } catch (error) {
      this.recovery = undefined;
      this.dropSocket();
      // The owner may have let go meanwhile.
      if (!this.shouldReconnect) return;
      log.error("Reconnection failed:", error);
      this.attemptReconnect();
      return;
    }
    this.recovery = undefined;
    this.closeSilentSocket();
    log.info("Reconnection successful, emitting reconnected event");
    this.emit("reconnected");
  }

  /** Takes the session over from the lost connection, with its handles and their media. */
  private async claimSession(requests: Set<object>): Promise<boolean> {
    if (!this.sessionId) return false;
    const claim = { janus: "claim", session_id: this.sessionId };
    requests.add(claim);
    try {
      await this.sendRequest(claim);
    } catch (error) {
      if (!(error instanceof GatewayRefusal)) throw error;
      log.info("The gateway has ended the former session:", error.message);
      return false;
    }
    this.keepSession(claim.session_id);
    return true;
  }

  private keepSession(sessionId: number): void {
    if (sessionId !== this.sessionId) this.forgetSession();
    this.sessionId = sessionId;
    this.startKeepAlive();
  }

  private startKeepAlive(): void {
    this.stopKeepAlive();
    this.keepAlive = new KeepAlive({
      intervalMs: this.config.keepAliveInterval ?? KEEP_ALIVE_INTERVAL_MS,
      send: () =>
        this.sendAside({ janus: "keepalive", session_id: this.sessionId }, "Failed to send keepalive:"),
      onDead: () => {
        log.warn("The gateway is silent, taking the connection for lost");
        this.loseSilentSocket();
      },
    });
  }

  private stopKeepAlive(): void {
    this.keepAlive?.stop();
  }

  private forgetSession(): void {
    this.stopKeepAlive();
    this.sessionId = undefined;
    this.handles.clear();
  }

  /** Its acknowledgement is not waited for. */
  private async sendAside(message: Record<string, unknown>, failureText: string): Promise<void> {
    try {
      await this.sendMessage({ ...message, transaction: generateTransactionId() });
    } catch (error) {
      log.error(failureText, error);
    }
  }
}
