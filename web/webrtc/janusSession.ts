import { combineEnds } from "../lib/combineEnds";
import { LoggedEventEmitter } from "../lib/loggedEventEmitter";
import { pageVisibility } from "../platform/pageVisibility";
import { backgroundHeartbeat } from "../realtime/heartbeat";
import { fetchServiceIceServers } from "./iceServers";
import {
  type GatewayMessage,
  GatewayRefusal,
  type GatewayRequest,
  gatewayMessageSchema,
  type TrickledCandidate,
} from "./janusMessages";

const OPEN_TIMEOUT_MS = 30_000;
const REQUEST_TIMEOUT_MS = 10_000;
/** How often a session's owner renews its token: the gateway checks that with every message, keep-alives included. */
export const TOKEN_REFRESH_MS = 300_000;

export const hangupText = (reason: string) => `Janus hangup: ${reason}`;

export interface JanusSessionEvents {
  connected: undefined;
  disconnected: undefined;
  event: { data: Record<string, unknown> };
  webrtcup: { handleId: number | undefined };
  hangup: { handleId: number | undefined; reason: string };
  trickle: { handleId: number | undefined; candidate: TrickledCandidate };
  media: { handleId: number | undefined; mediaType: string | undefined; receiving: boolean | undefined };
  /** These two are for owners to follow. They never come, because the session never reconnects. */
  reconnecting: { attempt: number };
  reconnected: undefined;
}

export interface JanusSessionDeps {
  /** Never called, for the same reason. */
  onReconnectRejoin(): Promise<void> | void;
}

interface PendingRequest {
  resolve(answer: GatewayMessage): void;
  reject(error: Error): void;
}

/**
 * One socket and one gateway session. It never reconnects: after a loss its owner builds a new one,
 * because every handle and room of the old session is gone with it.
 */
export class JanusSession extends LoggedEventEmitter<JanusSessionEvents> {
  private ws: WebSocket | null = null;
  private sessionId: number | null = null;
  private serverUrl = "";
  private token: string | null = null;
  private iceServers: RTCIceServer[] = [];
  private stopKeepalive = () => {};
  private disconnecting = false;
  private readonly transactions = new Map<string, PendingRequest>();
  private transactionCounter = 0;
  /** Distinguishes the current connect from one that was cancelled while it waited. */
  private connectNumber = 0;

  constructor(protected readonly deps: JanusSessionDeps) {
    super("JanusSession");
  }

  isConnected(): boolean {
    return this.ws?.readyState === WebSocket.OPEN && this.sessionId !== null && !this.disconnecting;
  }

  isDisconnecting(): boolean {
    return this.disconnecting;
  }

  getSessionId(): number | null {
    return this.sessionId;
  }

  getIceServers(): RTCIceServer[] {
    return this.iceServers;
  }

  getWsUrl(): string {
    return this.serverUrl;
  }

  getServerUrl(): string {
    return this.serverUrl;
  }

  updateToken(token: string): void {
    this.token = token;
  }

  async connect(serverUrl: string, token: string): Promise<void> {
    this.connectNumber += 1;
    const connectNumber = this.connectNumber;
    this.serverUrl = serverUrl;
    this.token = token;
    this.disconnecting = false;
    this.iceServers = await fetchServiceIceServers().catch((error: unknown) => {
      console.warn("[JanusSession] Failed to fetch ICE servers, proceeding without STUN/TURN:", error);
      return [];
    });
    if (connectNumber !== this.connectNumber) throw abortError();
    await this.openSocket(serverUrl);
    try {
      await this.createSession();
    } catch (error) {
      console.error("[JanusSession] Failed to create the session:", error);
      if (connectNumber === this.connectNumber) this.disconnect();
      throw error;
    }
    if (connectNumber !== this.connectNumber) throw abortError();
    this.startKeepalive();
    this.emit("connected");
  }

  private openSocket(serverUrl: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const socket = new WebSocket(serverUrl, "janus-protocol");
      this.ws = socket;
      let isOpen = false;
      let isAbandoned = false;
      const abandon = (reason: Error) => {
        isAbandoned = true;
        clearTimeout(timer);
        socket.close();
        if (this.ws === socket) this.ws = null;
        reject(reason);
      };
      const timer = setTimeout(() => {
        console.error("[JanusSession] WebSocket connection timeout after 30s");
        abandon(new Error("WebSocket connection timeout"));
      }, OPEN_TIMEOUT_MS);
      socket.onopen = () => {
        isOpen = true;
        clearTimeout(timer);
        resolve();
      };
      socket.onerror = (event) => {
        // A socket that is let go of while it opens reports an error as well.
        if (!isOpen && this.ws === socket) {
          abandon(new Error("WebSocket connection failed", { cause: event }));
        }
      };
      socket.onmessage = (event) => this.readFrame(event.data);
      socket.onclose = () => {
        clearTimeout(timer);
        // A socket that disconnect() closed has been let go before; its close is no loss.
        reject(abortError());
        if (this.ws === socket || isAbandoned) this.handleLoss();
      };
    });
  }

  private async createSession(): Promise<void> {
    if (!this.token) {
      throw new Error("No authentication token provided. Please fetch Janus token before connecting.");
    }
    const answer = await this.sendTransaction({ janus: "create" });
    this.sessionId = answer.data?.id ?? null;
  }

  /** Fire and forget: dropped while the socket is closed. */
  send(message: GatewayRequest): void {
    if (this.ws?.readyState !== WebSocket.OPEN) {
      console.warn("[JanusSession] WebSocket not open, cannot send message");
      return;
    }
    if (message.janus === "create" && !this.token)
      console.error("[JanusSession] Creating a session without a token");
    const transaction = message.transaction ?? this.nextTransaction("fnf");
    this.ws.send(JSON.stringify({ ...message, transaction, ...(this.token ? { token: this.token } : {}) }));
  }

  sendTransaction(message: GatewayRequest, timeoutMs = REQUEST_TIMEOUT_MS): Promise<GatewayMessage> {
    const transaction = this.nextTransaction("tx");
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.transactions.delete(transaction);
        reject(new Error(`Transaction '${message.janus}' timed out after ${timeoutMs}ms`));
      }, timeoutMs);
      this.transactions.set(transaction, {
        resolve: (answer) => {
          clearTimeout(timer);
          resolve(answer);
        },
        reject: (error) => {
          clearTimeout(timer);
          reject(error);
        },
      });
      this.send({ ...message, transaction });
    });
  }

  private nextTransaction(kind: "tx" | "fnf" | "keepalive"): string {
    this.transactionCounter += 1;
    return `${kind}_${this.transactionCounter}_${Date.now()}`;
  }

  private readFrame(text: unknown): void {
    let message: GatewayMessage;
    try {
      message = gatewayMessageSchema.parse(JSON.parse(String(text)));
    } catch (error) {
      console.warn("[JanusSession] Unreadable message from the gateway:", error);
      return;
    }
    if (this.settleRequest(message)) return;
    const handleId = message.sender;
    switch (message.janus) {
      case "event":
        if (message.plugindata?.data) this.emit("event", { data: message.plugindata.data });
        return;
      case "webrtcup":
        this.emit("webrtcup", { handleId });
        return;
      case "hangup": {
        const reason = message.reason || "Unknown reason";
        console.error(`[JanusSession] Hangup for handle ${handleId}: ${reason}`);
        this.failPending(new Error(hangupText(reason)));
        this.emit("hangup", { handleId, reason });
        return;
      }
      case "trickle":
        if (message.candidate) this.emit("trickle", { handleId, candidate: message.candidate });
        return;
      case "media":
        this.emit("media", { handleId, mediaType: message.type, receiving: message.receiving });
        return;
      case "timeout":
        if (this.sessionId === null) return;
        console.warn("[JanusSession] The gateway expired the session");
        this.sessionId = null;
        this.handleLoss();
        return;
      default:
      // Replies to keep-alives and to messages whose reply is not awaited.
    }
  }

  private settleRequest(message: GatewayMessage): boolean {
    const pending =
      message.transaction === undefined ? undefined : this.transactions.get(message.transaction);
    if (!pending || message.transaction === undefined) return false;
    switch (message.janus) {
      case "success":
      case "event":
      case "attached":
        this.transactions.delete(message.transaction);
        pending.resolve(message);
        break;
      case "error":
        this.transactions.delete(message.transaction);
        pending.reject(new GatewayRefusal(message.error?.reason || "Unknown error", message.error?.code));
        break;
      default:
      // "ack" only says that the real response follows.
    }
    return true;
  }

  private failPending(error: Error): void {
    const pending = [...this.transactions.values()];
    this.transactions.clear();
    for (const request of pending) request.reject(error);
  }

  private startKeepalive(): void {
    this.stopKeepalive();
    const send = () => this.sendKeepalive();
    this.stopKeepalive = combineEnds(backgroundHeartbeat.subscribe(send), pageVisibility.onPageResume(send));
  }

  private sendKeepalive(): void {
    if (this.sessionId === null || this.ws?.readyState !== WebSocket.OPEN) return;
    this.send({
      janus: "keepalive",
      session_id: this.sessionId,
      transaction: this.nextTransaction("keepalive"),
    });
  }

  /** For an owner whose peer connection is beyond repair. */
  triggerReconnect(): void {
    this.handleLoss();
  }

  private handleLoss(): void {
    if (this.disconnecting) return;
    this.stopKeepalive();
    this.emit("disconnected");
  }

  disconnect(): void {
    if (this.disconnecting) return;
    this.disconnecting = true;
    this.connectNumber += 1;
    this.stopKeepalive();
    if (this.sessionId !== null && this.ws?.readyState === WebSocket.OPEN) {
      this.send({ janus: "destroy", session_id: this.sessionId });
    }
    const socket = this.ws;
    this.ws = null;
    this.sessionId = null;
    socket?.close();
    this.emit("disconnected");
    this.disconnecting = false;
  }
}

function abortError(): DOMException {
  return new DOMException("The connection was ended before it was established", "AbortError");
}
