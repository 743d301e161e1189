import { EventEmitter } from "node:events";

/** For unit tests, in place of the service's client: `vi.mock("socket.io-client", () => import("…/realtime/testSocket"))`. */
export class TestSocket extends EventEmitter {
  connected = false;
  id: string | undefined;
  readonly io = { on() {}, reconnection() {}, engine: { close: () => this.lose("forced close") } };
  private readonly catchAll: ((event: string, payload: unknown) => void)[] = [];
  connect(): void {}
  onAny(listener: (event: string, payload: unknown) => void): void {
    this.catchAll.push(listener);
  }
  override emit(event: string, ...values: unknown[]): boolean {
    for (const listener of this.catchAll) listener(event, values[0]);
    return super.emit(event, ...values);
  }
  /** The test's listeners reply to the page. */
  timeout(limitMs: number) {
    const emitWithAck = (event: string, ...body: unknown[]) =>
      new Promise((resolve, reject) => {
        setTimeout(reject, limitMs, new Error("operation has timed out"));
        super.emit(event, ...body, resolve);
      });
    return { emitWithAck };
  }
  disconnect(): void {
    if (this.connected) this.lose("io client disconnect");
  }
  lose(reason = "transport close"): void {
    Object.assign(this, { connected: false, id: undefined });
    this.emit("disconnect", reason);
  }
  /** After a loss, if there was a connection. */
  open(id: string): void {
    if (this.connected) this.lose();
    Object.assign(this, { connected: true, id });
    this.emit("connect");
  }
}

let latest = new TestSocket();

export const io = (): TestSocket => {
  latest = new TestSocket();
  return latest;
};

export const testSocket = (): TestSocket => latest;
