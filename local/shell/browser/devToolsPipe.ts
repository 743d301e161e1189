/*
 * Exchanges JSON messages with the browser over two streams and sorts what arrives. A command gets
 * a number, and its promise stays in `waiting` until `deliver` meets the reply with that number. A
 * message with a `method` is an event instead and goes to the emitter of its session. Once the
 * output closes or either stream fails, all open commands are rejected and later ones refused.
 */
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { CDPSession } from "playwright-core";

/** One target of the browser, or the browser itself, with typed commands and events. */
export type DevToolsSession = Pick<CDPSession, "send" | "on" | "off" | "once">;

interface Reply {
  id: number;
  result?: unknown;
  error?: { message: string };
}
interface Notice {
  method: string;
  params: unknown;
  sessionId?: string;
}

export class DevToolsError extends Error {}

/** Speaks with the browser over two pipes: JSON texts, each ended by a zero byte. */
export class DevToolsPipe {
  private lastId = 0;
  private readonly waiting = new Map<
    number,
    { resolve(result: unknown): void; reject(error: Error): void }
  >();
  private readonly emitters = new Map<string, EventEmitter>();
  private readonly pieces: Buffer[] = [];
  private closed = false;
  /**
   * Fields are initialised in order, so this has to stay below `emitters`, which `session` writes
   * to.
   */
  readonly browser = this.session("");

  constructor(
    private readonly input: Writable,
    output: Readable,
  ) {
    output.on("data", (chunk: Buffer) => this.read(chunk));
    output.on("close", () => this.close());
    // The browser can be gone while a command is on its way; `close` settles it.
    for (const stream of [input, output]) stream.on("error", () => this.close());
  }

  session(sessionId: string): DevToolsSession {
    // Zero lifts Node's limit, so many listeners for one event cause no warning.
    const emitter = new EventEmitter().setMaxListeners(0);
    // A second call with the same id replaces the emitter, and listeners on the earlier one hear
    // nothing more.
    this.emitters.set(sessionId, emitter);
    const send = (method: string, params: object = {}): Promise<unknown> =>
      this.send({ method, params, ...(sessionId && { sessionId }) });
    return Object.assign(emitter, { send }) as unknown as DevToolsSession;
  }

  private send(command: object): Promise<unknown> {
    if (this.closed) return Promise.reject(new DevToolsError("The browser is gone"));
    this.lastId += 1;
    const id = this.lastId;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      this.input.write(`${JSON.stringify({ id, ...command })}\0`);
    });
  }

  private read(chunk: Buffer): void {
    let start = 0;
    // A chunk may hold several messages or part of one. With `{"id":1}`, a zero byte and `{"id"`,
    // the first is delivered and the rest waits in `pieces` for the next chunk.
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      this.pieces.push(chunk.subarray(start, end));
      // The bytes are joined before they become text, so a character split between two chunks
      // survives. `splice(0)` empties `pieces` for the next message.
      const message = JSON.parse(Buffer.concat(this.pieces.splice(0)).toString()) as Reply | Notice;
      start = end + 1;
      this.deliver(message);
    }
    if (start < chunk.length) this.pieces.push(chunk.subarray(start));
  }

  private deliver(message: Reply | Notice): void {
    if ("method" in message) {
      this.emitters.get(message.sessionId ?? "")?.emit(message.method, message.params);
      return;
    }
    const request = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) request?.reject(new DevToolsError(message.error.message));
    else request?.resolve(message.result);
  }

  private close(): void {
    this.closed = true;
    for (const { reject } of this.waiting.values()) reject(new DevToolsError("The browser is gone"));
    // Several stream events can lead here; with the map emptied, a repeated call rejects nothing
    // twice.
    this.waiting.clear();
  }
}
