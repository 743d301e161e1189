import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { apiErrorStatus } from "../../api/errors";
import { mayPass } from "../../lib/retry";
import { pageVisibility } from "../../platform/pageVisibility";
import type { StreamEntry, WatchAnswer } from "../../realtime/events/streams";
import { StreamMode } from "../../stores/vocabulary";
import { classifyJanusError } from "../../webrtc/janusHandle";
import { TOKEN_REFRESH_MS } from "../../webrtc/janusSession";
import type { FirstPictureTracker } from "./firstPictureTracker";
import { GatewayToken } from "./gatewayToken";
import type { JanusViewerClient } from "./janusViewerClient";
import { PROBE_INTERVAL_MS } from "./mediaProbe";
import { RoomRetries } from "./roomRetries";
import { NoPublisherError } from "./videoRoomMessages";
import { clientHealthSnapshot, viewerRecoveryLog } from "./viewerRecoveryLog";

const CONNECT_LIMIT_MS = 45_000;
/** Codes of the gateway. */
const TOKEN_REFUSED = 403;
const PIN_REFUSED: ReadonlySet<number> = new Set([429, 433]);
const CONNECTION_TIMEOUT = "Connection timeout";

export type LiveStreamEntry = Pick<StreamEntry, "roomId" | "streamType" | "userName">;

/** What decides which room is connected. */
export interface LiveTarget {
  streams: readonly LiveStreamEntry[];
  viewerId: string | null;
  activeRoomId: string | null;
}

export type ViewingClient = Pick<
  JanusViewerClient,
  | "connect"
  | "joinRoom"
  | "updateToken"
  | "disconnect"
  | "isConnected"
  | "lookAtMedia"
  | "unhealthyReason"
  | "getStream"
  | "firstPictureSnapshot"
  | "on"
  | "removeAllListeners"
>;

export interface LiveConnectionDeps<Client extends ViewingClient> {
  /** False in a browser without WebRTC: every room is unreachable there. */
  canReceive: boolean;
  createClient(): Client;
  fetchToken(): Promise<string>;
  watch(roomId: string): Promise<Pick<WatchAnswer, "server" | "pin">>;
  /** The viewer may not watch; asking again changes nothing. */
  isRefusal(error: unknown): boolean;
  /** Asks the service to look after a room that it lists and the gateway knows no publisher of. */
  reportNoPublisher(roomId: string): void;
  firstPicture: Pick<
    FirstPictureTracker,
    "want" | "drop" | "connecting" | "connected" | "failed" | "setSnapshotReader" | "reset"
  >;
  /** The client was made or removed. */
  onClientChanged(): void;
  /** The room could not be reached in all attempts. Told again after each further one. */
  onGivenUp(roomId: string): void;
  /** Media arrive from the room on the stage. */
  onReached(): void;
  onError(error: Error | null): void;
  /** From 0 to 1. */
  random?: () => number;
}

/**
 * Keeps one client, for the live room that the viewer watches. A client that fails is never repaired: it is
 * removed, and a new one is built while the room is still wanted and its retries last.
 */
export class LiveConnection<Client extends ViewingClient> {
  private room: { readonly roomId: string; readonly client: Client } | undefined;
  /** The attempt in flight. A response that finds another one here is no longer wanted. */
  private setup: LiveStreamEntry | undefined;
  private target: LiveTarget = { streams: [], viewerId: null, activeRoomId: null };
  private readonly token: GatewayToken;
  /** Of the room on the stage: another one begins without failures. */
  private retries: RoomRetries;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private watchdog: ReturnType<typeof setInterval> | undefined;
  private tokenTimer: ReturnType<typeof setInterval> | undefined;
  private unsubscribePageResumed = () => {};
  private isOpen = false;

  constructor(private readonly deps: LiveConnectionDeps<Client>) {
    this.token = new GatewayToken(deps.fetchToken);
    this.retries = this.retriesOf("");
  }

  /** The room that is connected, or being connected, and its client. */
  get current(): { readonly roomId: string; readonly client: Client } | null {
    return this.room ?? null;
  }

  open(): void {
    this.isOpen = true;
    this.deps.firstPicture.setSnapshotReader((roomId) => {
      const client = this.clientOf(roomId);
      if (!client) return undefined;
      return { connected: !this.setup && client.isConnected(), ...client.firstPictureSnapshot() };
    });
    // Asked for now, it is there when the first stream is; a failure counts when the token is needed.
    this.token.get().catch(() => {});
    this.watchdog = setInterval(() => void this.checkHealth("watchdog"), PROBE_INTERVAL_MS);
    this.tokenTimer = setInterval(() => void this.refreshToken(), TOKEN_REFRESH_MS);
    this.unsubscribePageResumed = pageVisibility.onPageResume(() => void this.room?.client.lookAtMedia());
  }

  close(): void {
    this.isOpen = false;
    clearInterval(this.watchdog);
    clearInterval(this.tokenTimer);
    this.unsubscribePageResumed();
    clearTimeout(this.retryTimer);
    this.deps.firstPicture.reset();
    this.setup = undefined;
    this.removeClient("nothing");
    this.retries.forget();
  }

  want(target: LiveTarget): void {
    this.target = target;
    this.reconcile().catch((error: unknown) => {
      console.error("[useJanusConnection] Setup error:", error);
      if (this.isOpen) this.deps.onError(error instanceof Error ? error : new Error("Setup failed"));
    });
  }

  /** The viewer asked for the room on the stage once more, or the network is back. */
  tryAgain(): void {
    this.retries.forget();
    this.rerun();
  }

  /** A new response brings what changed while the event channel was down, such as the text watermark. */
  watchAgain(): void {
    // A refusal also comes as a room event.
    if (this.room) this.deps.watch(this.room.roomId).catch(() => {});
  }

  private retriesOf(roomId: string): RoomRetries {
    const { onGivenUp, random = Math.random } = this.deps;
    return new RoomRetries(roomId, { onGivenUp, random });
  }

  private clientOf(roomId: string): Client | undefined {
    return this.room?.roomId === roomId ? this.room.client : undefined;
  }

  private rerun(): void {
    if (this.isOpen) this.want(this.target);
  }

  private targetStream(): LiveStreamEntry | undefined {
    const { streams, activeRoomId } = this.target;
    return streams.find(
      ({ roomId, streamType }) => roomId === activeRoomId && streamType === StreamMode.WebRTC,
    );
  }

  private async reconcile(): Promise<void> {
    const { firstPicture } = this.deps;
    if (!this.isOpen || !this.target.viewerId) return;
    const target = this.targetStream();
    clearTimeout(this.retryTimer);
    this.letGoOfOthers(target?.roomId);
    if (!target) {
      firstPicture.drop();
      this.deps.onError(null);
      return;
    }
    if (!this.deps.canReceive) {
      this.retries.giveUp();
      return;
    }
    firstPicture.want(target.roomId, "subscribe");
    try {
      await this.token.get();
    } catch (error) {
      if (this.retries.roomId !== target.roomId) return;
      firstPicture.failed(target.roomId, "auth_janus_failed", apiErrorStatus(error));
      this.retries.noteConnectFailure("got no token");
      this.armRetry();
      // The error screen asks for a reload, which helps only against what no retry can change.
      if (mayPass(error)) return;
      throw error;
    }
    await this.checkHealth("setup");
    // The target can have changed meanwhile; its own run then does the rest.
    if (!this.isOpen || this.targetStream()?.roomId !== target.roomId) return;
    await this.connectRoom(target);
    this.armRetry();
  }

  private letGoOfOthers(roomId = ""): void {
    if (this.setup?.roomId !== roomId) this.setup = undefined;
    if (!this.clientOf(roomId)) this.removeClient("nothing");
    if (this.retries.roomId === roomId) return;
    viewerRecoveryLog.finish(this.retries.roomId, "abandoned");
    this.retries = this.retriesOf(roomId);
  }

  /** To be called whenever the wanted room may have lost its client: nothing else would bring it back. */
  private armRetry(): void {
    clearTimeout(this.retryTimer);
    if (!this.isOpen || !this.targetStream() || this.room || this.setup) return;
    const waitMs = this.retries.waitMs();
    if (waitMs !== undefined) this.retryTimer = setTimeout(() => this.rerun(), waitMs);
  }

  private async connectRoom(entry: LiveStreamEntry): Promise<void> {
    if (this.room || this.setup || !this.retries.mayConnect()) return;
    const setup = { ...entry };
    this.setup = setup;
    try {
      const answer = await this.watchRoom(setup);
      if (!answer || this.setup !== setup) return;
      const wsUrl = answer.server?.wsUrl;
      if (wsUrl) {
        await this.connectClient(setup, wsUrl, answer.pin || undefined);
      } else {
        console.warn(`[useJanusConnection] No server info for room ${setup.roomId}`);
        this.retries.noteConnectFailure("watch failed");
      }
    } finally {
      if (this.setup === setup) this.setup = undefined;
    }
  }

  private async watchRoom(setup: LiveStreamEntry): Promise<Pick<WatchAnswer, "server" | "pin"> | undefined> {
    const { roomId } = setup;
    try {
      return await this.deps.watch(roomId);
    } catch (error) {
      if (this.setup !== setup) return undefined;
      console.error(`[useJanusConnection] Failed to get stream info for room ${roomId}:`, error);
      const isRefused = this.deps.isRefusal(error);
      const reason = isRefused ? "watch_refused" : "watch_failed";
      this.deps.firstPicture.failed(roomId, reason, apiErrorStatus(error));
      if (isRefused) this.retries.refuse();
      else this.retries.noteConnectFailure("watch failed");
      return undefined;
    }
  }

  private async connectClient(entry: LiveStreamEntry, wsUrl: string, pin: string | undefined): Promise<void> {
    const { roomId } = entry;
    const { firstPicture, createClient, onClientChanged, onError } = this.deps;
    const client = createClient();
    const isCurrent = () => this.room?.client === client;
    this.room = { roomId, client };
    firstPicture.connecting(roomId);
    onClientChanged();
    try {
      await this.attempt(entry, client, wsUrl, pin);
    } catch (error) {
      // A client that is gone was removed on purpose, or its failure is counted already.
      if (isCurrent()) this.handleFailedAttempt(roomId, error, pin);
      return;
    }
    if (!isCurrent()) return;
    onError(null);
    firstPicture.connected(roomId);
    mixpanelService.track(MixpanelEvent.MeetingRoomConnected, { roomId, serverUrl: wsUrl });
  }

  /** Settles with the client's connecting, its loss or the time limit, whichever comes first. */
  private attempt(
    { roomId, userName }: LiveStreamEntry,
    client: Client,
    wsUrl: string,
    pin: string | undefined,
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      let isSettled = false;
      const settle = (finish: () => void) => {
        isSettled = true;
        clearTimeout(limit);
        finish();
      };
      const fail = (error: unknown) => settle(() => reject(error));
      const limit = setTimeout(() => fail(new Error(CONNECTION_TIMEOUT)), CONNECT_LIMIT_MS);
      // A client that is being closed reports its end as well.
      const isCurrent = () => this.room?.client === client;
      client.on("disconnected", () => {
        // A refusal closes the connection before it is reported itself, and is more informative.
        if (!isSettled) setTimeout(() => fail(new Error("Connection lost")));
        else if (isCurrent()) this.handleLoss(roomId, client);
      });
      client.on("error", (error) => {
        if (!isCurrent()) return;
        this.handleClientError(roomId, error);
        this.removeClient("retry");
      });
      this.token
        .get()
        .then((token) => client.connect(wsUrl, token))
        .then(() => client.joinRoom(roomId, pin, userName, this.target.viewerId ?? undefined))
        .then(() => settle(resolve), fail);
    });
  }

  private handleFailedAttempt(roomId: string, error: unknown, pin = ""): void {
    console.error(`[useJanusConnection] Failed to connect client for room ${roomId}:`, error);
    const code = classifyJanusError(error).janusError?.code;
    // A token that ran out while the machine slept would be refused in all attempts.
    if (code === TOKEN_REFUSED) this.token.drop();
    const isTimeout = error instanceof Error && error.message === CONNECTION_TIMEOUT;
    this.deps.firstPicture.failed(roomId, isTimeout ? "connect_timeout" : "connect_failed");
    this.retries.noteConnectFailure("connect failed");
    // It may be the PIN of the room's previous stream; by the next attempt the service has sent the current one.
    if (PIN_REFUSED.has(code ?? 0) && this.retries.notePinRefusal(pin)) this.retries.giveUp();
    mixpanelService.track(MixpanelEvent.MeetingRoomDisconnected, { roomId, reason: "error" });
    this.removeClient("retry");
  }

  private handleClientError(roomId: string, error: Error): void {
    const { firstPicture, reportNoPublisher } = this.deps;
    if (error.message.includes("No such room")) {
      firstPicture.failed(roomId, "no_room");
      console.error(`[useJanusConnection] Room ${roomId} is gone from the gateway (${error.message})`);
      this.retries.giveUp();
      this.retries.reportOnce(reportNoPublisher);
      return;
    }
    if (error instanceof NoPublisherError) {
      firstPicture.failed(roomId, "no_publisher");
      this.retries.noteNoPublishers();
      this.retries.reportOnce(() => {
        mixpanelService.track(MixpanelEvent.MeetingRoomError, {
          roomId,
          error: "no_publishers",
          errorType: "notfound",
        });
        reportNoPublisher(roomId);
      });
      return;
    }
    console.error(`[useJanusConnection] Client error for room ${roomId}:`, error);
    this.retries.noteConnectFailure("failed");
  }

  /**
   * The room stays on the stage: which one is there follows from the list, or the viewer's choice. `next` says whether
   * it is connected again: at once, when its retries allow it, or not before something else changes.
   */
  removeClient(next: "reconnect" | "retry" | "nothing"): void {
    const client = this.room?.client;
    if (client) {
      this.room = undefined;
      release(client);
      this.deps.onClientChanged();
    }
    if (next === "reconnect") this.rerun();
    if (next === "retry") this.armRetry();
  }

  /** A connected client is at its end. One that never got any media would fail the same way at once. */
  private handleLoss(roomId: string, client: Client): void {
    mixpanelService.track(MixpanelEvent.MeetingRoomDisconnected, { roomId, reason: "user" });
    if (!hasReceivedMedia(client)) this.retries.noteConnectFailure("brought no media");
    this.removeClient("reconnect");
  }

  private async checkHealth(source: "setup" | "watchdog"): Promise<void> {
    await this.room?.client.lookAtMedia();
    if (!this.room || this.setup) return;
    const { roomId, client } = this.room;
    const reason = client.unhealthyReason();
    if (!reason) {
      viewerRecoveryLog.finish(roomId, "recovered");
      if (!hasReceivedMedia(client)) return;
      this.retries.forget();
      this.deps.onReached();
      return;
    }
    const health = clientHealthSnapshot(client);
    const removing = source === "watchdog" ? "watchdog: removing" : "❌ Removing";
    console.warn(
      `[useJanusConnection] ${removing} unhealthy client for room ${roomId} (${reason}; ${describe(health)})`,
    );
    viewerRecoveryLog.noteRecoveryAttempt(roomId, health, source, reason);
    if (source === "watchdog") this.retries.noteConnectFailure("is unhealthy");
    if (this.retries.isGivenUp()) viewerRecoveryLog.finish(roomId, "gave_up");
    this.removeClient("retry");
  }

  private async refreshToken(): Promise<void> {
    try {
      const token = await this.token.renew();
      this.room?.client.updateToken(token);
    } catch (error) {
      console.error("[useJanusConnection] Failed to refresh token:", error);
    }
  }

  /** A room that was watched before is joined without waiting for the service, which can refuse it this time. */
  noteRefusal(roomId: string): void {
    // Tiles ask for their rooms too. Such a room is asked for anew once it is on the stage.
    if (this.targetStream()?.roomId !== roomId) return;
    this.retries.refuse();
    if (this.clientOf(roomId)) this.removeClient("nothing");
  }

  /** The presentation changed from live to a buffered file. */
  forceDisconnect(roomId: string): void {
    if (!this.clientOf(roomId)) return;
    console.info(`[useJanusConnection] Force disconnecting client for room ${roomId}`);
    this.removeClient("nothing");
  }

  noteLiveness({ closedRoomId, openedRoomId }: { closedRoomId?: string; openedRoomId?: string }): void {
    if (openedRoomId !== undefined) {
      if (openedRoomId === this.retries.roomId && !this.retries.isRefused()) this.retries.forget();
      if (!this.clientOf(openedRoomId)) this.rerun();
    }
    if (closedRoomId === undefined) return;
    if (closedRoomId === this.retries.roomId) this.retries.forget();
    if (!this.clientOf(closedRoomId) || this.setup) return;
    const successor = openedRoomId ? ` (replaced by ${openedRoomId})` : "";
    console.info(`[useJanusConnection] Tearing down client for closed room ${closedRoomId}${successor}`);
    this.removeClient("nothing");
  }

  /** The presenter switched the source: what is subscribed to ends without a word. */
  resubscribe(roomId: string): void {
    if (!this.clientOf(roomId) || this.setup) return;
    console.info(`[useJanusConnection] Re-subscribing to room ${roomId} after source switch`);
    this.deps.firstPicture.want(roomId, "source_switch");
    this.removeClient("reconnect");
  }
}

/** In this order: "disconnected" ends an attempt that still waits for the client. */
function release(client: ViewingClient): void {
  client.disconnect();
  client.removeAllListeners();
}

/** A connection that is too slow for the video receives bytes as well, but never a whole frame. */
function hasReceivedMedia(client: ViewingClient): boolean {
  const { bytesReceived, framesDecoded } = client.firstPictureSnapshot();
  return (client.getStream()?.hasVideo ? framesDecoded : bytesReceived) > 0;
}

function describe(health: ReturnType<typeof clientHealthSnapshot>): string {
  return Object.entries(health)
    .map(([name, value]) => `${name}: ${value}`)
    .join(", ");
}
