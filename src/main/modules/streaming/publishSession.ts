import { bridgeEvents } from "../../../shared/bridgeRoutes";
import type { JanusConnectionLost, SourceColor } from "../../../shared/desktopApi";
import { BLOCKED_VIDEO_TEXT, CONNECTION_LOST_TEXT } from "../../../shared/streamingStatus";
import { withTimeout } from "../../../shared/withTimeout";
import { createLogger } from "../core/logging";
import { relayToSocket, sendToMainWindow, usableMainWindow } from "../core/sendToMainWindow";
import type { JanusClient } from "../janus/janusClient";
import type { NativeEngine } from "../native/nativeEngine";
import type { PublishTelemetry } from "./publishTelemetry";
import { readSourceColor } from "./sourceColor";
import { PublishError, StartCancelled } from "./startFailure";
import type { StartRequest } from "./startPayload";
import { HANGUP_TEXT, StreamingBridge } from "./streamingBridge";

const log = createLogger("JanusHandlers");

const DEFAULT_ROOM_ID = "1234567890";
const STEP_TIMEOUT_MS = 5_000;

export interface PublishDeps {
  loadEngine(): NativeEngine | null;
  createClient(url: string): JanusClient;
  telemetry: PublishTelemetry;
}

/** One start of publishing with everything that belongs to it, so that it can only ever end itself. */
export class PublishSession {
  private client: JanusClient | undefined;
  private bridge: StreamingBridge | undefined;
  private running: Promise<void> | undefined;
  private formerEnd: Promise<void> | undefined;
  private ended: Promise<void> | undefined;
  private publisherReadySent = false;

  constructor(private readonly deps: PublishDeps) {}

  /** Stopped, replaced or failed: the events of its connection are ignored from now on. */
  get isEnding(): boolean {
    return this.ended !== undefined;
  }

  /** Completes when the engine streams. `formerEnd` is the end of the session before, which uses the same engine. */
  start(request: StartRequest, formerEnd: Promise<void> | undefined): Promise<void> {
    this.formerEnd = formerEnd;
    this.running = this.run(request);
    return this.running;
  }

  /** Never fails; every caller waits for the same end. */
  disposeJanusResources(reason: string): Promise<void> {
    this.ended ??= this.end(reason);
    return this.ended;
  }

  trickle(candidate: { candidate: string; sdpMid: string; sdpMLineIndex: number } | undefined): void {
    const handle = this.bridge?.currentHandle;
    if (handle === undefined) return;
    if (candidate) this.client?.trickle(handle, candidate);
    else this.client?.trickleComplete(handle);
  }

  async requestKeyframe(): Promise<boolean> {
    const handle = this.bridge?.currentHandle;
    if (!this.client || handle === undefined) return false;
    await this.client.requestKeyframe(handle);
    return true;
  }

  private async run(request: StartRequest): Promise<void> {
    await this.formerEnd;
    this.checkIsWanted();
    const { janusUrl, iceServers } = request;
    this.deps.telemetry.beginPublishAttempt({ roomId: request.roomId ?? "", janusUrl, iceServers });
    const engine = this.deps.loadEngine();
    if (!engine) throw new PublishError("native_unavailable", "V2 native addon not available");
    if (!janusUrl) {
      throw new PublishError("config_error", "Janus URL missing from start publishing payload");
    }
    if (engine.setIceServers) {
      try {
        engine.setIceServers(iceServers);
      } catch (error) {
        log.warn("setIceServers failed while preparing Janus publishing:", error);
      }
    } else {
      log.warn("Native addon missing setIceServers — publisher will have no STUN/TURN");
    }

    const client = this.deps.createClient(janusUrl);
    const bridge = new StreamingBridge(client, engine);
    this.client = client;
    this.bridge = bridge;
    this.setupBridgeEventHandlers(client, bridge, engine);
    await client.connect();
    this.checkIsWanted();
    const { roomId = DEFAULT_ROOM_ID, displayName, pin, userId, gaFilter } = request;
    await bridge.startPublishing(roomId, displayName, pin, userId, gaFilter);
  }

  private checkIsWanted(): void {
    if (this.isEnding) throw new StartCancelled();
  }

  private async end(reason: string): Promise<void> {
    log.info(`Disposing Janus resources (${reason})`);
    const { client, bridge } = this;
    // Before the first wait: a connection that is lost must not come back while the engine stops.
    if (client) client.shouldReconnect = false;
    // Its listeners must hear the plugin errors of the stop.
    await bridge
      ?.stopPublishing()
      .catch((error) => log.warn("Failed to stop existing StreamingBridge during dispose:", error));
    if (client) {
      if (client.isConnected) {
        await withTimeout(client.destroySession(), STEP_TIMEOUT_MS, "destroySession").catch((error) =>
          log.warn("Failed to destroy Janus session during dispose:", error),
        );
      }
      try {
        // Also ends an attempt to connect that is under way.
        client.disconnect();
      } catch (error) {
        log.warn("Failed to disconnect Janus client during dispose:", error);
      }
    }
    await this.formerEnd;
    // An engine that never answers must not keep the next start waiting.
    if (this.running) await withTimeout(this.running, STEP_TIMEOUT_MS, "start").catch(() => {});
    client?.removeAllListeners();
    bridge?.removeAllListeners();
    // Without a listener an emitter throws a late error.
    bridge?.on("error", () => {});
  }

  private setupBridgeEventHandlers(client: JanusClient, bridge: StreamingBridge, engine: NativeEngine): void {
    const { telemetry } = this.deps;
    bridge.on("error", (error) => log.error("StreamingBridge error:", error));
    bridge.on("offerSent", () => telemetry.publishOfferSent());
    let hasReachedGateway = false;
    bridge.on("webrtcup", () => {
      hasReachedGateway = true;
      telemetry.publishWebrtcUp();
    });
    bridge.on("publishingStarted", ({ roomId }) => log.info(`Publishing started in room ${roomId}`));
    bridge.on("publishingStopped", () => log.info("Publishing stopped"));
    bridge.on("publisherReady", ({ roomId }) => this.announce(roomId, engine));

    bridge.on("hangup", () => {
      if (this.isEnding) {
        log.info("Janus session hung up during user-initiated teardown (suppressed)");
        return;
      }
      log.warn("Janus session hung up, notifying renderer");
      telemetry.publishFailed({ code: "janus_hangup", message: HANGUP_TEXT });
      telemetry.endPublishAttempt("janus_hangup");
      // The gateway gives up on a publisher whose packets never arrive.
      const advice = hasReachedGateway ? "" : `. ${BLOCKED_VIDEO_TEXT}`;
      tellConnectionLost("hangup", `Janus session was terminated${advice}`);
    });
    bridge.on("disconnected", () => {
      if (this.isEnding) {
        log.info("Janus connection closed during user-initiated teardown (suppressed)");
        return;
      }
      // Whatever goes wrong before it is live fails the start, which reports it.
      if (!bridge.wasPublishing) return;
      log.warn("Janus connection lost, notifying renderer");
      telemetry.publishFailed({ code: "ws_disconnected", message: "Janus WebSocket closed" });
      tellConnectionLost("disconnected", CONNECTION_LOST_TEXT);
    });
    bridge.on("reconnected", () => {
      log.info("Stream reconnected successfully");
      sendToMainWindow(bridgeEvents.janusReconnected, { message: "Stream reconnected" });
    });
    bridge.on("reconnectFailed", (error) => {
      log.error("Stream reconnection failed:", error);
      telemetry.publishFailed({ code: "reconnect_failed", message: error.message });
      tellConnectionLost("reconnectFailed", "Failed to reconnect to streaming server");
    });
    // Comes only while this session ends; before that, the client reconnects. The next publish waits for the end.
    client.on("serverUnavailable", ({ code }) => {
      log.warn(`Janus server unavailable (ws close code ${code}), stopping streaming`);
      telemetry.publishFailed({ code: "server_unavailable", message: `ws close code ${code}` });
      void this.disposeJanusResources("server-unavailable")
        .catch((error) => log.error("Failed to dispose Janus resources after server unavailable:", error))
        .then(() => sendToMainWindow(bridgeEvents.janusServerUnavailable));
    });
  }

  /**
   * The service tells the viewers of the stream when it receives this: never before the gateway has the
   * media, and once a session, although a renegotiation reports the media again.
   */
  private announce(roomId: string, engine: NativeEngine): void {
    log.info(`Publisher ready (WebRTC up) for room ${roomId}`);
    if (this.publisherReadySent) {
      log.debug(`Skipping duplicate publisher-ready for room ${roomId} (already sent this session)`);
      return;
    }
    if (!usableMainWindow()) return;
    relayToSocket({ event: "publisher-ready", data: buildPublisherReadyData(engine) });
    this.publisherReadySent = true;
    log.debug(`Sent publisher-ready for room ${roomId} (on webrtcup)`);
  }
}

function buildPublisherReadyData(engine: NativeEngine): SourceColor & { sourceType: "desktop" } {
  try {
    return { sourceType: "desktop", ...readSourceColor(engine) };
  } catch (error) {
    log.debug("buildPublisherReadyData failed:", error);
    return { sourceType: "desktop" };
  }
}

function tellConnectionLost(reason: JanusConnectionLost["reason"], message: string): void {
  sendToMainWindow(bridgeEvents.janusConnectionLost, { reason, message });
}
