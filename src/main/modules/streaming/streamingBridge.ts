import { EventEmitter, once } from "node:events";
import { withTimeout } from "../../../shared/withTimeout";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { GatewayConnectionError } from "../janus/gatewayConnection";
import { DEFAULT_DISPLAY_NAME, type JanusClient } from "../janus/janusClient";
import type {
  GatewayCandidate,
  GatewayMessage,
  PluginEvent,
  SessionDescription,
} from "../janus/janusMessages";
import type { NativeEngine } from "../native/nativeEngine";
import { type GaFilterPayload, PublisherIceFilter } from "./publisherIceFilter";
import { joinTimeout, PublishError } from "./startFailure";

const log = createLogger("StreamingBridge");

const JOIN_TIMEOUT_MS = 10_000;
const ANSWER_TIMEOUT_MS = 10_000;
const TEARDOWN_STEP_MS = 5_000;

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
  /** The engine took the gateway's answer. */
  answered: [];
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
  pin: string | undefined;
  userId: string | undefined;
}

const asError = (error: unknown): Error => (error instanceof Error ? error : new Error(String(error)));

const refusal = (reason: string, code = 0) =>
  new PublishError("janus_error", `${reason} (code: ${code})`, code);

/** Fails with the signal's reason as soon as it is aborted; the promise's own end is then ignored. */
function abortable<T>(promise: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
    if (signal.aborted) reject(signal.reason);
    promise.then(resolve, reject);
  });
}

/**
 * The signalling of one publish, between the gateway and the publisher's connection inside the engine.
 * Whatever way a publish ends, an engine that was started for it is stopped, once.
 */
export class StreamingBridge extends EventEmitter<StreamingBridgeEvents> {
  currentHandle: number | undefined;
  isPublishing = false;

  /** From the loss of a live publish until it is restored, given up or stopped. */
  private wasPublishing = false;
  private connectionLosses = 0;
  /** The engine has, or may have, a connection or a running encoder for this publish. */
  private usesEngine = false;
  private target: PublishTarget | undefined;
  private displayName = DEFAULT_DISPLAY_NAME;
  private gaFilterPayload: GaFilterPayload | undefined;
  private iceFilter: PublisherIceFilter | undefined;
  /** Candidates that came before the answer, without which the engine refuses them; undefined once it has that. */
  private earlyCandidates: GatewayCandidate[] | undefined;
  private start: { controller: AbortController; ended: Promise<void> } | undefined;
  private teardownPromise: Promise<void> | undefined;

  constructor(
    private readonly janus: JanusClient,
    private readonly native: NativeEngine,
  ) {
    super();
    this.on("error", (error) => log.error("Error event:", error.message));
    this.followClient();
  }

  /** Completes when the engine streams. */
  async startPublishing(
    roomId: string,
    displayName?: string,
    pin?: string,
    userId?: string,
    gaFilter?: GaFilterPayload,
  ): Promise<void> {
    if (this.isPublishing) {
      log.warn("Already publishing");
      return;
    }
    if (displayName) this.displayName = displayName;
    if (gaFilter) this.gaFilterPayload = gaFilter;
    await this.publish({ roomId, pin, userId });
  }

  /** Completes when nothing is sent any more. Never fails. */
  async stopPublishing(): Promise<void> {
    this.wasPublishing = false;
    await this.endStart(joinTimeout());
    await this.tearDown();
  }

  private async publish(target: PublishTarget): Promise<void> {
    this.target = target;
    this.iceFilter = new PublisherIceFilter(this.gaFilterPayload, target.roomId, target.userId);
    const controller = new AbortController();
    const run = this.negotiate(target, controller.signal).catch(async (error) => {
      log.error("Failed to start publishing:", error);
      await this.tearDown();
      throw error;
    });
    const start = { controller, ended: run.catch(() => {}) };
    this.start = start;
    try {
      await run;
    } finally {
      if (this.start === start) this.start = undefined;
    }
  }

  private async negotiate({ roomId, pin, userId }: PublishTarget, signal: AbortSignal): Promise<void> {
    const opaqueId = `${userId || this.displayName}|${roomId}`;
    const attaching = this.janus.attach("janus.plugin.videoroom", opaqueId);
    const handle = await abortable(attaching, signal).catch((error) => {
      attaching.then((late) => this.janus.detach(late)).catch(() => {});
      throw error;
    });
    this.currentHandle = handle;

    // The event can come before the acknowledgement, and then it is the reply.
    await Promise.all([
      abortable(this.janus.joinAsPublisher(handle, roomId, this.displayName, pin), signal).then((reply) => {
        if (!reply) throw new GatewayConnectionError("Failed to join room: the connection was lost");
        const data = reply.plugindata?.data;
        if (data?.error) throw refusal(`Failed to join room: ${data.error}`, data.error_code);
      }),
      this.next("joined", JOIN_TIMEOUT_MS, signal).then((hasJoined) => {
        if (hasJoined) return;
        const timeout = joinTimeout();
        log.error(timeout.message);
        throw timeout;
      }),
    ]);

    this.usesEngine = true;
    this.earlyCandidates = [];
    const sdp = await this.createOffer();
    signal.throwIfAborted();
    // A refusal ("no free seat", "no such codec") comes after the acknowledgement, in place of the answer.
    await Promise.all([
      abortable(this.janus.configurePublisher(handle, { type: "offer", sdp }), signal).then((reply) => {
        if (!reply) throw new GatewayConnectionError("Failed to send the offer: the connection was lost");
        this.emit("offerSent");
      }),
      this.next("answered", ANSWER_TIMEOUT_MS, signal),
    ]);

    await this.native.startStreaming?.();
    signal.throwIfAborted();
    this.isPublishing = true;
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

  /** Whether the notification came in time. An error notification fails the wait. */
  private async next(event: "joined" | "answered", limitMs: number, signal: AbortSignal): Promise<boolean> {
    const limit = AbortSignal.timeout(limitMs);
    try {
      await once(this, event, { signal: AbortSignal.any([signal, limit]) });
      return true;
    } catch (error) {
      signal.throwIfAborted();
      if (limit.aborted) return false;
      throw error;
    }
  }

  private async endStart(reason: Error): Promise<void> {
    if (!this.start) return;
    const { controller, ended } = this.start;
    controller.abort(reason);
    await withTimeout(ended, TEARDOWN_STEP_MS, "start").catch((error) => log.warn(error));
  }

  private followClient(): void {
    const { janus } = this;
    const isOurs = ({ sender }: GatewayMessage): boolean =>
      sender !== undefined && sender === this.currentHandle;

    janus.on("connected", () => this.emit("connected"));
    janus.on("disconnected", () => {
      this.connectionLosses += 1;
      // Each failed attempt to reconnect closes a socket too, and must not forget the publish.
      this.wasPublishing ||= this.isPublishing;
      this.isPublishing = false;
      this.start?.controller.abort(new GatewayConnectionError());
      this.emit("disconnected");
    });
    janus.on("error", (error) => {
      log.error("Janus error:", error);
      this.emit("error", error);
    });
    janus.on("reconnected", () => void this.restore());
    janus.on("reconnectFailed", () => {
      log.error("Janus reconnection failed after max attempts");
      this.wasPublishing = false;
      void this.tearDown();
      this.emit("reconnectFailed", new Error("Max reconnection attempts reached"));
    });
    janus.on("pluginEvent", (event) => {
      if (event.handleId === this.currentHandle) this.handlePluginEvent(event);
    });
    janus.on("jsep", ({ handleId, jsep }) => {
      if (handleId === this.currentHandle && jsep.type === "answer") void this.applyAnswer(jsep);
    });
    janus.on("remoteCandidate", ({ handleId, candidate }) => {
      if (handleId === this.currentHandle) void this.addRemoteCandidate(candidate);
    });
    janus.on("webrtcup", (message) => {
      if (!isOurs(message)) return;
      log.info("WebRTC connection established");
      this.emit("webrtcup");
      if (!this.target) return;
      log.debug("Emitting publisherReady for room:", this.target.roomId);
      this.emit("publisherReady", { roomId: this.target.roomId });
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
      if (isOurs(message)) void this.cleanupAfterHangup();
    });
  }

  private handlePluginEvent({ data }: PluginEvent): void {
    if (data.videoroom === "joined") {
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
        this.isPublishing = false;
        this.emit("roomGone", { error: data.error, code });
      }
      this.emit("error", error);
    }
  }

  private async applyAnswer({ sdp }: SessionDescription): Promise<void> {
    try {
      await this.native.setRemoteAnswer?.(this.iceFilter?.answerSdp(sdp) ?? sdp);
      const early = this.earlyCandidates ?? [];
      this.earlyCandidates = undefined;
      for (const candidate of early) void this.addRemoteCandidate(candidate);
      this.emit("answered");
    } catch (error) {
      log.error("Failed to apply answer:", error);
      this.emit("error", asError(error));
    }
  }

  private async addRemoteCandidate(given: GatewayCandidate): Promise<void> {
    if (this.earlyCandidates) {
      this.earlyCandidates.push(given);
      return;
    }
    const { candidate, sdpMid, sdpMLineIndex } = given;
    if (candidate && this.iceFilter?.keeps(candidate) === false) return;
    try {
      await this.native.addIceCandidate?.(candidate, sdpMid, sdpMLineIndex);
    } catch (error) {
      log.debug("Failed to add ICE candidate:", error);
    }
  }

  private async restore(): Promise<void> {
    log.info("Janus reconnected, checking if we need to restore publisher state...");
    // A start that lost its connection ends slowly: others can come and go until then.
    while (this.start) await this.start.ended;
    const { target, connectionLosses } = this;
    if (!this.wasPublishing || !target) {
      const room = target?.roomId ?? null;
      log.info(`No publishing state to restore (wasPublishing=${this.wasPublishing}, roomId=${room})`);
      this.emit("reconnected");
      return;
    }
    if (!this.janus.isConnected) return;
    log.info(`Restoring publishing to room ${target.roomId}...`);
    try {
      await this.publish(target);
      this.wasPublishing = false;
      log.info("Successfully restored publishing after reconnect");
      this.emit("reconnected");
    } catch (error) {
      if (!this.wasPublishing) {
        log.info("Publishing cancelled during reconnect");
        this.emit("reconnected");
        return;
      }
      // Lost once more: the client reconnects again, and then there is still this publish to restore.
      if (this.connectionLosses !== connectionLosses) return;
      this.wasPublishing = false;
      log.error("Failed to restore publishing after reconnect:", error);
      this.emit("reconnectFailed", asError(error));
    }
  }

  private async cleanupAfterHangup(): Promise<void> {
    log.info("Session hung up, cleaning up state");
    if (this.start) await this.endStart(new Error(HANGUP_TEXT));
    // The gateway has nothing left to take back; a stop that runs already is waited for.
    else if (!this.teardownPromise) this.currentHandle = undefined;
    await this.tearDown();
    this.emit("hangup");
  }

  /** One at a time: the engine must never be asked to stop and close twice at once. */
  private tearDown(): Promise<void> {
    this.teardownPromise ??= this.runTeardown()
      .catch((error) => log.error("Unexpected error stopping publishing:", error))
      .finally(() => {
        this.teardownPromise = undefined;
      });
    return this.teardownPromise;
  }

  private async runTeardown(): Promise<void> {
    const wasLive = this.isPublishing;
    const handle = this.currentHandle;
    this.isPublishing = false;
    if (this.usesEngine) {
      this.usesEngine = false;
      await this.teardownNative();
    }
    if (handle !== undefined) {
      if (wasLive) {
        await this.tellGateway("unpublish", () => this.janus.unpublish(handle), "Error unpublishing:");
        await this.tellGateway("leave", () => this.janus.leave(handle), "Error leaving room:");
      }
      await this.tellGateway("detach", () => this.janus.detach(handle), "Error detaching handle:");
    }
    this.currentHandle = undefined;
    if (wasLive) this.emit("publishingStopped");
  }

  private async teardownNative(): Promise<void> {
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
