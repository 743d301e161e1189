import { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { untilAborted } from "../../../shared/untilAborted";
import { withTimeout } from "../../../shared/withTimeout";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { GatewayConnectionError } from "../janus/gatewayConnection";
import { DEFAULT_DISPLAY_NAME, type JanusClient } from "../janus/janusClient";
import type { GatewayMessage, PluginEvent, SessionDescription } from "../janus/janusMessages";
import type { NativeEngine } from "../native/nativeEngine";
import { GatewayReplies } from "./gatewayReplies";
import { type GaFilterPayload, PublisherIceFilter } from "./publisherIceFilter";
import { bytesFromGateway } from "./publisherStats";
import { joinTimeout, PublishError, StartCancelled } from "./startFailure";

const log = createLogger("StreamingBridge");

const JOIN_TIMEOUT_MS = 10_000;
const ANSWER_TIMEOUT_MS = 10_000;
const TEARDOWN_STEP_MS = 5_000;
/** The gateway reports on the media it receives at least each second. */
const MEDIA_RESPONSE_MS = 2_000;
const MEDIA_LOOK_MS = 200;

export const HANGUP_TEXT = "Janus hung up the publisher";

interface StreamingBridgeEvents {
  connected: [];
  disconnected: [];
  reconnected: [];
  reconnectFailed: [error: Error];
  error: [error: Error];
  joined: [joined: { roomId: number | undefined; publisherId: number | undefined }];
  configured: [];
  unpublished: [];
  roomGone: [refusal: { error: string; code: number }];
  offerSent: [];
  publishingStarted: [started: { roomId: string }];
  webrtcup: [];
  publisherReady: [ready: { roomId: string }];
  media: [report: { type: string | undefined; receiving: boolean | undefined }];
  slowlink: [report: { uplink: boolean | undefined }];
  hangup: [];
  publishingStopped: [];
}

interface PublishTarget {
  roomId: string;
  displayName: string;
  pin: string | undefined;
  userId: string | undefined;
}

interface Negotiation {
  phase: "negotiating" | "restoring";
  target: PublishTarget;
  controller: AbortController;
  /** Settles once a failure has left nothing behind. */
  running: Promise<void>;
}

/** Only a live publish can be lost, and only a lost one is restored. */
type Publish =
  | { phase: "ended" }
  | Negotiation
  | { phase: "live"; target: PublishTarget }
  /** The media may go on. `running` is a restore that was cut short. */
  | { phase: "lost"; target: PublishTarget; running?: Promise<void> };

const asError = (error: unknown): Error => (error instanceof Error ? error : new Error(String(error)));

const refusal = (reason: string, code = 0) =>
  new PublishError("janus_error", `${reason} (code: ${code})`, code);

const isInTime = (promise: Promise<void>, limitMs: number, signal: AbortSignal): Promise<boolean> =>
  untilAborted(Promise.race([promise.then(() => true), sleep(limitMs, false, { ref: false })]), signal);

/**
 * The signalling of one publish, between the gateway and the publisher's connection inside the engine.
 * Whatever way a publish ends, an engine that was started for it is stopped, once.
 */
export class StreamingBridge extends EventEmitter<StreamingBridgeEvents> {
  currentHandle: number | undefined;

  private publish: Publish = { phase: "ended" };
  /** The last one given: a restore goes by it, too. */
  private _gaFilterPayload: GaFilterPayload | undefined;
  /** To the latest start. The candidates go on while it is live. */
  private replies: GatewayReplies | undefined;
  /** The engine has, or may have, a connection or a running encoder for this publish. */
  private usesEngine = false;
  private _teardownPromise: Promise<void> | undefined;

  constructor(
    private readonly janus: JanusClient,
    private readonly native: NativeEngine,
  ) {
    super();
    this.on("error", (error) => log.error("Error event:", error.message));
    this.followClient();
  }

  get isPublishing(): boolean {
    return this.publish.phase === "live";
  }

  /** It was live, and comes back with the gateway. */
  get wasPublishing(): boolean {
    return this.publish.phase === "lost";
  }

  /** A restore is running. */
  private get isReconnecting(): boolean {
    return this.publish.phase === "restoring";
  }

  /** Completes when the engine streams. */
  async startPublishing(
    roomId: string,
    displayName = DEFAULT_DISPLAY_NAME,
    pin?: string,
    userId?: string,
    gaFilter?: GaFilterPayload,
  ): Promise<void> {
    if (this.publish.phase !== "ended") {
      log.warn("Already publishing");
      return;
    }
    if (gaFilter) this._gaFilterPayload = gaFilter;
    const start = this.begin("negotiating", { roomId, displayName, pin, userId });
    try {
      await start.running;
    } catch (error) {
      this.leaveFailed(start);
      throw error;
    }
  }

  /** Completes when nothing is sent any more. Never fails. */
  stopPublishing(): Promise<void> {
    if (this.isReconnecting) log.info("Cancelling reconnect - user stopped publishing");
    return this.end(new StartCancelled());
  }

  private begin(phase: Negotiation["phase"], target: PublishTarget): Negotiation {
    const controller = new AbortController();
    const replies = new GatewayReplies(
      this.native,
      new PublisherIceFilter(this._gaFilterPayload, target.roomId, target.userId),
    );
    this.replies = replies;
    const running = this.negotiate(target, replies, controller.signal).catch(async (error) => {
      if (error instanceof StartCancelled) log.info(error.message);
      else log.error("Failed to start publishing:", error);
      await this.tearDown();
      throw error;
    });
    const negotiation = { phase, target, controller, running };
    this.publish = negotiation;
    return negotiation;
  }

  /** Returns false when it was cut short: then its failure decides nothing. */
  private leaveFailed(negotiation: Negotiation): boolean {
    if (this.publish !== negotiation) return false;
    this.publish = { phase: "ended" };
    return true;
  }

  private async end(reason: Error): Promise<void> {
    const { publish } = this;
    this.publish = { phase: "ended" };
    if ("controller" in publish) publish.controller.abort(reason);
    if ("running" in publish && publish.running) {
      const ended = publish.running.catch(() => {});
      await withTimeout(ended, TEARDOWN_STEP_MS, "start").catch((error) => log.warn(error));
    }
    await this.tearDown(publish.phase === "live");
  }

  private async negotiate(
    target: PublishTarget,
    replies: GatewayReplies,
    signal: AbortSignal,
  ): Promise<void> {
    const { roomId, displayName, pin, userId } = target;
    const former = this.currentHandle;
    if (former !== undefined) {
      // Its media hang up before it is detached, and that must not end this publish.
      this.currentHandle = undefined;
      // Viewers would still be offered its dead media.
      await this.tellGateway("detach", () => this.janus.detach(former), "Error detaching handle:");
      signal.throwIfAborted();
    }
    const opaqueId = `${userId || displayName}|${roomId}`;
    const attaching = this.janus.attach("janus.plugin.videoroom", opaqueId);
    const handle = await untilAborted(attaching, signal).catch((error) => {
      attaching.then((late) => this.janus.detach(late)).catch(() => {});
      throw error;
    });
    this.currentHandle = handle;

    // The gateway can let the publisher in before it acknowledges the request.
    await Promise.all([
      untilAborted(this.janus.joinAsPublisher(handle, roomId, displayName, pin), signal).then((reply) => {
        if (!reply) throw new GatewayConnectionError("Failed to join room: the connection was lost");
        const data = reply.plugindata?.data;
        // As a rule the same refusal has already come as an event.
        if (data?.error) {
          replies.joined.reject(refusal(`Failed to join room: ${data.error}`, data.error_code));
        }
      }),
      isInTime(replies.joined.promise, JOIN_TIMEOUT_MS, signal).then((hasJoined) => {
        if (hasJoined) return;
        const timeout = joinTimeout();
        log.error(timeout.message);
        throw timeout;
      }),
    ]);

    this.usesEngine = true;
    const sdp = await this.createOffer();
    signal.throwIfAborted();
    // A refusal ("no free seat", "no such codec") comes after the acknowledgement, in place of the answer.
    await Promise.all([
      untilAborted(this.janus.configurePublisher(handle, { type: "offer", sdp }), signal).then((reply) => {
        if (!reply) throw new GatewayConnectionError("Failed to send the offer: the connection was lost");
        this.emit("offerSent");
      }),
      isInTime(replies.answered.promise, ANSWER_TIMEOUT_MS, signal),
    ]);

    await this.native.startStreaming?.();
    signal.throwIfAborted();
    this.publish = { phase: "live", target };
    this.emit("publishingStarted", { roomId });
  }

  private async createOffer(): Promise<string> {
    let sdp: string | undefined;
    try {
      sdp = await this.native.createOffer?.();
    } catch (error) {
      throw new PublishError("offer_failed", errorText(error));
    }
    if (!sdp) throw new PublishError("offer_failed", "The engine failed to create offer");
    return sdp;
  }

  private followClient(): void {
    const { janus } = this;
    const isOurs = ({ sender }: GatewayMessage): boolean =>
      sender !== undefined && sender === this.currentHandle;

    janus.on("connected", () => this.emit("connected"));
    janus.on("disconnected", () => {
      const { publish } = this;
      if (publish.phase === "live") this.publish = { phase: "lost", target: publish.target };
      if (publish.phase === "restoring") {
        const { target, running } = publish;
        this.publish = { phase: "lost", target, running };
      }
      if ("controller" in publish) publish.controller.abort(new GatewayConnectionError());
      this.emit("disconnected");
    });
    janus.on("error", (error) => {
      log.error("Janus error:", error);
      this.replies?.fail(error);
      this.emit("error", error);
    });
    janus.on("reconnected", () => void this.restore());
    janus.on("reconnectFailed", () => {
      log.error("Janus reconnection failed after max attempts");
      void this.end(new GatewayConnectionError());
      this.emit("reconnectFailed", new Error("Max reconnection attempts reached"));
    });
    janus.on("pluginEvent", (event) => {
      if (event.handleId === this.currentHandle) this.handlePluginEvent(event);
    });
    janus.on("jsep", ({ handleId, jsep }) => {
      if (handleId === this.currentHandle && jsep.type === "answer") void this.applyAnswer(jsep);
    });
    janus.on("remoteCandidate", ({ handleId, candidate }) => {
      if (handleId === this.currentHandle) void this.replies?.addCandidate(candidate);
    });
    janus.on("webrtcup", (message) => {
      if (!isOurs(message)) return;
      log.info("WebRTC connection established");
      this.emit("webrtcup");
      if (this.publish.phase === "ended") return;
      const { roomId } = this.publish.target;
      log.debug("Emitting publisherReady for room:", roomId);
      this.emit("publisherReady", { roomId });
    });
    janus.on("media", (message) => {
      if (isOurs(message)) this.emit("media", { type: message.type, receiving: message.receiving });
    });
    janus.on("slowlink", (message) => {
      if (!isOurs(message)) return;
      log.warn(`Slow link: ${message.uplink ? "uplink" : "downlink"}`);
      this.emit("slowlink", { uplink: message.uplink });
    });
    janus.on("hangup", (message) => {
      if (isOurs(message)) this.followHangup();
    });
  }

  private handlePluginEvent({ data }: PluginEvent): void {
    if (data.videoroom === "joined") {
      this.replies?.joined.resolve();
      this.emit("joined", { roomId: data.room, publisherId: data.id });
    } else if (data.configured === "ok") {
      this.emit("configured");
    } else if (data.unpublished === "ok") {
      this.emit("unpublished");
    } else if (data.error) {
      const code = data.error_code ?? 0;
      const error = refusal(data.error, code);
      log.error(`Plugin error: ${error.message}`);
      if (code === 426) {
        log.error("Room does not exist or was destroyed");
        this.emit("roomGone", { error: data.error, code });
        if (this.isPublishing) this.followHangup();
      }
      this.replies?.fail(error);
      this.emit("error", error);
    }
  }

  private async applyAnswer({ sdp }: SessionDescription): Promise<void> {
    const { replies } = this;
    try {
      await replies?.applyAnswer(sdp);
    } catch (error) {
      log.error("Failed to apply answer:", error);
      replies?.fail(asError(error));
      this.emit("error", asError(error));
    }
  }

  private async restore(): Promise<void> {
    log.info("Janus reconnected, checking if we need to restore publisher state...");
    const lost = this.publish;
    if (lost.phase !== "lost") {
      const roomId = "target" in lost ? lost.target.roomId : null;
      log.info(`No publishing state to restore (wasPublishing=${this.wasPublishing}, roomId=${roomId})`);
      this.emit("reconnected");
      return;
    }
    // A cut restore ends slowly. Others can come and go until then.
    await lost.running?.catch(() => {});
    const hasMedia = await this.hasMedia();
    if (this.publish !== lost) {
      this.reportIfCancelled();
      return;
    }
    if (!this.janus.isConnected) return;
    const { target } = lost;
    if (hasMedia) {
      log.info("The gateway has kept the publish");
      this.publish = { phase: "live", target };
      this.emit("reconnected");
      return;
    }
    log.info(`Restoring publishing to room ${target.roomId}...`);
    const restore = this.begin("restoring", target);
    try {
      await restore.running;
      log.info("Successfully restored publishing after reconnect");
      this.emit("reconnected");
    } catch (error) {
      if (!this.leaveFailed(restore)) {
        this.reportIfCancelled();
        return;
      }
      log.error("Failed to restore publishing after reconnect:", error);
      this.emit("reconnectFailed", asError(error));
    }
  }

  private reportIfCancelled(): void {
    if (this.publish.phase !== "ended") return;
    log.info("Publishing cancelled during reconnect");
    this.emit("reconnected");
  }

  /** A connection can be dead long before it counts as failed. */
  private async hasMedia(): Promise<boolean> {
    const { currentHandle, native } = this;
    if (currentHandle === undefined || !this.janus.isAttached(currentHandle)) return false;
    const before = await bytesFromGateway(native);
    const limit = Date.now() + MEDIA_RESPONSE_MS;
    while (before !== undefined && Date.now() < limit) {
      await sleep(MEDIA_LOOK_MS);
      if (((await bytesFromGateway(native)) ?? 0) > before) return true;
    }
    return false;
  }

  private followHangup(): void {
    this.cleanupAfterHangup().catch((error) =>
      log.error("Unexpected error cleaning up after hangup:", error),
    );
  }

  private async cleanupAfterHangup(): Promise<void> {
    log.info("Session hung up, cleaning up state");
    const { publish } = this;
    const cause = new Error(HANGUP_TEXT);
    // Its failure is reported.
    if ("controller" in publish) publish.controller.abort(cause);
    if (publish.phase !== "live") return;
    // The gateway has nothing left to take back.
    this.currentHandle = undefined;
    await this.end(cause);
    this.emit("hangup");
  }

  /** One at a time: the engine must never be asked to stop and close twice at once. */
  private tearDown(wasLive = false): Promise<void> {
    this._teardownPromise ??= this.runTeardown(wasLive)
      .catch((error) => log.error("Unexpected error stopping publishing:", error))
      .finally(() => {
        this._teardownPromise = undefined;
      });
    return this._teardownPromise;
  }

  private async runTeardown(wasLive: boolean): Promise<void> {
    const handle = this.currentHandle;
    if (this.usesEngine) {
      this.usesEngine = false;
      await this._teardownNative();
    }
    if (handle !== undefined) {
      if (wasLive) {
        await this.tellGateway("unpublish", () => this.janus.unpublish(handle), "Error unpublishing:");
        await this.tellGateway("leave", () => this.janus.leave(handle), "Error leaving room:");
      }
      const failureText = wasLive ? "Error detaching handle:" : "Cleanup error:";
      await this.tellGateway("detach", () => this.janus.detach(handle), failureText);
    }
    this.currentHandle = undefined;
    if (wasLive) this.emit("publishingStopped");
  }

  private async _teardownNative(): Promise<void> {
    const { native } = this;
    await this.step("stopStreaming", () => native.stopStreaming?.(), "Error stopping native streaming:");
    await this.step(
      "closePeerConnection",
      () => native.closePeerConnection?.(),
      "Error closing peer connection:",
    );
  }

  /** Nothing to send without a connection: the gateway drops a publisher that is gone. */
  private async tellGateway(name: string, run: () => unknown, failureText: string): Promise<void> {
    if (this.janus.isConnected) await this.step(name, run, failureText);
  }

  private async step(name: string, run: () => unknown, failureText: string): Promise<void> {
    try {
      await withTimeout(Promise.resolve(run()), TEARDOWN_STEP_MS, name);
    } catch (error) {
      log.error(failureText, error);
    }
  }
}
