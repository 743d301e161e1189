/*
 * Wraps a `ws` socket in an EventTarget, so that callers get events like those of a page. The
 * constructor picks the agent by the protocol and starts connecting; what the socket emits is then
 * dispatched again as open, message, error and close.
 */
import WebSocket from "ws";
import { defaultSession } from "./session";
import { agentFor } from "./systemNetwork";

interface WebSocketOptions {
  protocols?: string | string[];
  headers?: Record<string, string>;
  origin?: string;
}

/** Electron's `net.WebSocket`: a page's interface, so without ping or a time limit, and an error names no cause. */
export class SystemWebSocket extends EventTarget {
  private readonly socket: WebSocket;

  constructor(url: string, given: string | string[] | WebSocketOptions = {}) {
    super();
    // An array is an object too, so it has to be ruled out before the value is read as options.
    const isOptions = typeof given === "object" && !Array.isArray(given);
    const { protocols, headers, origin } = isOptions ? given : { protocols: given };
    const { protocol, host } = new URL(url);
    const agent = agentFor(protocol);
    this.socket = new WebSocket(url, protocols, {
      headers: { "User-Agent": defaultSession.getUserAgent(), ...headers },
      agent,
      origin: origin ?? `${agent ? "https" : "http"}://${host}`,
    });
    this.socket.on("open", () => this.dispatchEvent(new Event("open")));
    // `ws` hands over text as a buffer too, so only the flag tells it from binary data.
    this.socket.on("message", (data, isBinary) =>
      this.dispatchEvent(new MessageEvent("message", { data: isBinary ? data : String(data) })),
    );
    this.socket.on("error", () => this.dispatchEvent(new Event("error")));
    this.socket.on("close", (code, reason) =>
      this.dispatchEvent(Object.assign(new Event("close"), { code, reason: String(reason) })),
    );
  }

  get readyState(): number {
    return this.socket.readyState;
  }

  send(text: string): void {
    if (this.readyState === WebSocket.CONNECTING) {
      throw new DOMException("Still in CONNECTING state", "InvalidStateError");
    }
    this.socket.send(text);
  }

  close(code?: number, reason?: string): void {
    this.socket.close(code, reason);
  }
}
