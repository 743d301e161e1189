import { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import type { WebSocket } from "electron";
import { createLogger } from "../core/logging";
import { ensureValidToken } from "./ensureValidToken";
import type { GatewayMessage, JanusClientEvents } from "./janusMessages";

const log = createLogger("JanusClient");

const REQUEST_TIMEOUT_MS = 30_000;
/** Some networks accept a connection and never answer. The page waits as long for its own sockets. */
const OPEN_TIMEOUT_MS = 30_000;
/** While the service is renewed, it gives no token for some seconds. */
const TOKEN_ATTEMPTS = 6;
const TOKEN_PAUSE_MS = 1_000;
const UNAUTHORIZED = 403;
const ABNORMAL_CLOSURE = 1006;

export type GatewaySocket = Pick<WebSocket, "addEventListener" | "send" | "close">;

export interface GatewayConnectionOptions {
  url: string;
  /** Sent with the request that opens the socket. */
  origin?: string;
  openSocket(url: string, origin: string | undefined): GatewaySocket;
  fetchToken(): Promise<string>;
}

type Outgoing = Record<string, unknown>;

interface PendingRequest {
  request: Outgoing;
  retryCount: number;
  wasSent: boolean;
  timer: NodeJS.Timeout;
  resolve(reply: GatewayMessage): void;
  reject(error: Error): void;
}

/** The gateway could not be reached, or the connection to it was lost. */
export class GatewayConnectionError extends Error {
  constructor(message = "Connection to the gateway closed", options?: ErrorOptions) {
    super(message, options);
  }
}

/** The gateway answered, and declined. */
export class GatewayRefusal extends Error {}

/** The base-36 digits of a random fraction, at most 13 of them. */
export function generateTransactionId(): string {
  return Math.random().toString(36).slice(2, 15);
}

/** Requests and their replies over one WebSocket at a time, each with a valid token. */
export abstract class GatewayConnection extends EventEmitter<JanusClientEvents> {
  isConnected = false;

  private ws: GatewaySocket | undefined;
  private silentSocket: GatewaySocket | undefined;
  private janusToken: string | undefined;
  private tokenRefreshPromise: Promise<string> | undefined;
  private readonly transactions = new Map<string, PendingRequest>();
  private messageQueue: Outgoing[] = [];
  private readonly maxTokenRetryAttempts = 1;

  constructor(private readonly options: GatewayConnectionOptions) {
    super();
  }

  /** Everything that is not only the reply to a request. */
  protected abstract handleMessage(message: GatewayMessage): void;
  protected abstract handleOpen(): void;
  protected abstract handleSignOfLife(): void;
  /** The socket closed unexpectedly. */
  protected abstract handleClose(code: number): void;

  async connect(): Promise<void> {
    const { url, origin } = this.options;
    const socket = this.options.openSocket(url, origin);
    this.ws = socket;
    // Asked for while the socket opens: the start of a publish waits for both.
    const tokenReady = this.refreshToken();
    socket.addEventListener("message", (event) => {
      // A socket that was given up can still deliver messages.
      if (this.ws === socket) this.receive(String((event as MessageEvent).data));
    });
    await new Promise<void>((resolve, reject) => {
      const fail = (error: GatewayConnectionError) => {
        if (this.ws === socket) this.reportSocketError(error);
        reject(error);
      };
      const limit = setTimeout(() => {
        fail(new GatewayConnectionError("The streaming server did not answer"));
        this.closed(socket, ABNORMAL_CLOSURE);
      }, OPEN_TIMEOUT_MS);
      socket.addEventListener("open", () => {
        clearTimeout(limit);
        if (this.ws !== socket) return;
        this.isConnected = true;
        this.handleOpen();
        this.emit("connected");
        void tokenReady.then(resolve);
      });
      socket.addEventListener("error", (event) => {
        const { message, error: cause } = event as Partial<ErrorEvent>;
        fail(new GatewayConnectionError(message || "The streaming server could not be reached", { cause }));
      });
      socket.addEventListener("close", (event) => {
        clearTimeout(limit);
        reject(new GatewayConnectionError());
        this.closed(socket, (event as CloseEvent).code);
      });
    });
    void this.sendQueued();
  }

  /** Sends a message without waiting for anything; while the socket is closed it waits for the next one. */
  async sendMessage(message: Outgoing, isWanted = () => true): Promise<void> {
    if (this.isConnected) await this.refreshToken();
    if (!isWanted()) return;
    if (this.isConnected) {
      this.write(message);
      return;
    }
    log.debug("Queuing message (not connected)");
    this.messageQueue.push(message);
  }

  /** Returns the first message that carries the request's transaction. */
  sendRequest(request: Outgoing, retryCount = 0): Promise<GatewayMessage> {
    const transaction = generateTransactionId();
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.takeRequest(transaction)?.reject(new Error("Request timeout"));
      }, REQUEST_TIMEOUT_MS);
      this.transactions.set(transaction, { request, retryCount, wasSent: false, timer, resolve, reject });
      const isWanted = () => this.transactions.has(transaction);
      this.sendMessage({ ...request, transaction }, isWanted).catch((error: Error) => {
        log.error("Failed to send request:", error);
        this.takeRequest(transaction)?.reject(error);
      });
    });
  }

  /** Concurrent callers share one refresh. */
  forceRefreshJanusToken(): Promise<string> {
    this.tokenRefreshPromise ??= this.fetchFreshToken().finally(() => {
      this.tokenRefreshPromise = undefined;
    });
    return this.tokenRefreshPromise;
  }

  /**
   * For a connection that has gone silent. Its socket stays open until `closeSilentSocket`: as soon as the network is
   * back, the gateway would hear of the close, and end the session that the next connection can claim.
   */
  protected loseSilentSocket(): void {
    this.silentSocket = this.ws;
    this.leaveSocket();
    this.handleClose(ABNORMAL_CLOSURE);
  }

  protected closeSilentSocket(): void {
    this.silentSocket?.close();
    this.silentSocket = undefined;
  }

  /**
   * Closes the socket without `handleClose`. Its owner is notified now: a dead connection takes half a minute
   * to close, and by then the event would be taken for the next socket's.
   */
  protected dropSocket(): void {
    const socket = this.ws;
    this.leaveSocket();
    socket?.close();
  }

  private leaveSocket(): void {
    if (!this.ws) return;
    this.ws = undefined;
    this.isConnected = false;
    // Nothing more is read from this socket.
    this.failRequests(({ wasSent }) => wasSent);
    this.emit("disconnected");
  }

  /** Rejects all pending requests. */
  protected letGo(): void {
    this.dropSocket();
    this.closeSilentSocket();
    this.messageQueue = [];
    this.failRequests(() => true);
  }

  private closed(socket: GatewaySocket, code: number): void {
    if (this.ws !== socket) return;
    this.dropSocket();
    this.handleClose(code);
  }

  protected failRequests(isLost: (request: PendingRequest) => boolean): void {
    for (const [transaction, request] of this.transactions) {
      if (!isLost(request)) continue;
      this.takeRequest(transaction)?.reject(new GatewayConnectionError());
    }
  }

  private write(message: Outgoing): void {
    const pending = this.transactions.get(String(message.transaction));
    if (pending) pending.wasSent = true;
    const withToken = this.janusToken && !message.token ? { ...message, token: this.janusToken } : message;
    this.ws?.send(JSON.stringify(withToken));
  }

  private async sendQueued(): Promise<void> {
    while (this.isConnected && this.messageQueue.length > 0) {
      await this.refreshToken();
      if (!this.isConnected) return;
      const message = this.messageQueue.shift();
      if (message) this.write(message);
    }
  }

  /** A request that was abandoned must not be sent later either. */
  private takeRequest(transaction: string | undefined): PendingRequest | undefined {
    const pending = transaction === undefined ? undefined : this.transactions.get(transaction);
    if (!pending || transaction === undefined) return undefined;
    clearTimeout(pending.timer);
    this.transactions.delete(transaction);
    this.messageQueue = this.messageQueue.filter((message) => message.transaction !== transaction);
    return pending;
  }

  private receive(frame: string): void {
    let message: GatewayMessage;
    try {
      message = JSON.parse(frame);
    } catch (error) {
      log.error("Failed to parse JSON message:", error);
      return;
    }
    this.handleSignOfLife();
    try {
      const pending = this.takeRequest(message.transaction);
      if (pending && message.janus === "error") {
        this.refuse(pending, message);
        return;
      }
      // A keep-alive or a candidate, whose reply nobody waits for. The next one takes the new token.
      if (message.janus === "error" && message.error?.code === UNAUTHORIZED) {
        this.renewRefusedToken().catch(() => {});
      }
      pending?.resolve(message);
      // An event can be the reply and is still an event of its handle.
      if (!pending || message.janus === "event") this.handleMessage(message);
    } catch (error) {
      log.error("Error handling message:", error);
    }
  }

  private refuse(pending: PendingRequest, { error }: GatewayMessage): void {
    if (error?.code !== UNAUTHORIZED || pending.retryCount >= this.maxTokenRetryAttempts) {
      pending.reject(new GatewayRefusal(error?.reason ?? "The gateway refused the request"));
      return;
    }
    const socket = this.ws;
    this.renewRefusedToken()
      .then(() => {
        if (this.ws !== socket) throw new GatewayConnectionError();
        return this.sendRequest(pending.request, pending.retryCount + 1);
      })
      .then(pending.resolve, (failure: Error) => {
        log.error("Retry after token refresh failed:", failure);
        pending.reject(failure);
      });
  }

  private renewRefusedToken(): Promise<string> {
    log.warn("Received 403 from Janus, forcing token refresh");
    this.janusToken = undefined;
    return this.forceRefreshJanusToken();
  }

  private async refreshToken(): Promise<void> {
    await ensureValidToken(this.janusToken, this.tokenOptions);
  }

  private async fetchFreshToken(): Promise<string> {
    const socket = this.ws;
    for (let attempt = 1; attempt <= TOKEN_ATTEMPTS && this.ws === socket; attempt += 1) {
      const token = await ensureValidToken(undefined, this.tokenOptions);
      if (token) return token;
      await sleep(TOKEN_PAUSE_MS);
    }
    const failure = new Error("Failed to refresh Janus token after 403 response");
    log.error("Failed to force refresh token:", failure);
    throw failure;
  }

  private readonly tokenOptions = {
    fetchToken: () => this.options.fetchToken(),
    onTokenRefreshed: (token: string) => {
      this.janusToken = token;
    },
  };

  private reportSocketError(error: Error): void {
    log.error("WebSocket error:", error);
    const { code, errno, statusCode } = (error.cause ?? {}) as Record<string, unknown>;
    log.error("WebSocket error details:", { code, errno, message: error.message, statusCode });
    // Without a listener an emitter throws this event instead.
    if (this.listenerCount("error") > 0) this.emit("error", error);
  }
}
