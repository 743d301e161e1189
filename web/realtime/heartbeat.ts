import { HEARTBEAT_INTERVAL_MS, HeartbeatWorkerMessageType } from "./heartbeatMessages";

const { START, STOP, TICK } = HeartbeatWorkerMessageType;

export interface BackgroundHeartbeatOptions {
  intervalMs?: number;
  createWorker?: () => Worker | null;
}

/**
 * One ticker for the page's duties that must keep their rhythm in a background tab, where browsers slow
 * the page's own timers down but not a worker's.
 */
export class BackgroundHeartbeat {
  private readonly intervalMs: number;
  private readonly createWorker: () => Worker | null;
  private readonly listeners = new Set<() => void>();
  private worker: Worker | null = null;
  private fallbackInterval: ReturnType<typeof setInterval> | null = null;

  constructor({
    intervalMs = HEARTBEAT_INTERVAL_MS,
    createWorker = createModuleWorker,
  }: BackgroundHeartbeatOptions = {}) {
    this.intervalMs = intervalMs;
    this.createWorker = createWorker;
  }

  subscribe(listener: () => void): () => void {
    const wasIdle = this.listeners.size === 0;
    this.listeners.add(listener);
    if (wasIdle) this.start();
    return () => this.unsubscribe(listener);
  }

  unsubscribe(listener: () => void): void {
    if (this.listeners.delete(listener) && this.listeners.size === 0) this.stop();
  }

  private readonly tick = (): void => {
    for (const listener of [...this.listeners]) {
      try {
        listener();
      } catch (error) {
        console.error("[backgroundHeartbeat] tick listener threw:", error);
      }
    }
  };

  private start(): void {
    const worker = this.createWorker();
    if (!worker) {
      this.startFallback();
      return;
    }
    this.worker = worker;
    worker.onmessage = ({ data }: MessageEvent<{ type?: string } | null>) => {
      if (data?.type === TICK) this.tick();
    };
    worker.onerror = (event) => {
      console.error("[backgroundHeartbeat] worker error, falling back:", event);
      this.teardownWorker();
      this.startFallback();
    };
    worker.postMessage({ type: START, intervalMs: this.intervalMs });
  }

  private startFallback(): void {
    if (this.fallbackInterval !== null) return;
    // The timer comes first: a listener that leaves during the first tick must find it to end it.
    this.fallbackInterval = setInterval(this.tick, this.intervalMs);
    this.tick();
  }

  private teardownWorker(): void {
    const { worker } = this;
    if (!worker) return;
    this.worker = null;
    worker.onmessage = null;
    worker.onerror = null;
    try {
      worker.postMessage({ type: STOP });
    } catch {
      // Terminating it ends its timer as well.
    }
    worker.terminate();
  }

  private stop(): void {
    this.teardownWorker();
    if (this.fallbackInterval !== null) clearInterval(this.fallbackInterval);
    this.fallbackInterval = null;
  }
}

function tryWorker(tag: string, create: () => Worker): Worker | null {
  if (typeof Worker === "undefined") return null;
  try {
    return create();
  } catch (error) {
    console.warn(`${tag} The worker is unavailable; a page timer is used instead:`, error);
    return null;
  }
}

function createModuleWorker(): Worker | null {
  return tryWorker(
    "[backgroundHeartbeat]",
    () => new Worker(new URL("./heartbeat.worker.ts", import.meta.url), { type: "module" }),
  );
}

function createClassicWorker(): Worker | null {
  return tryWorker("[publisherHeartbeat]", () => new Worker("/heartbeat.worker.js"));
}

export const backgroundHeartbeat = new BackgroundHeartbeat();
/** For the seat, which must not be lost: its worker also starts where module workers do not, and after a deployment. */
export const publisherHeartbeatTicker = new BackgroundHeartbeat({ createWorker: createClassicWorker });
