import { echoErrorLines, type FfmpegConfig, FfmpegInstance } from "./FfmpegInstance";

/** An instance's heap only grows, so it is replaced after this many jobs. */
const MAX_JOBS_PER_INSTANCE = 30;
const KEPT_LOG_LINES = 40;
const LOW_MEMORY_GB = 4;
const LARGE_FRAME_PIXELS = 4_000_000;

export const POOL_SIZE_CAPS = {
  s3: { lowMemory: 3, above4K: 4, ceiling: 12 },
  mediapackage: { lowMemory: 2, above4K: 2, ceiling: 4 },
} as const;

interface Waiter {
  resolve(instance: FfmpegInstance): void;
  reject(error: unknown): void;
}

const recentLogs = new WeakMap<FfmpegInstance, string[]>();

/** The last log lines of a pool instance; empty for any other. */
export const poolInstanceLogs = (instance: FfmpegInstance): readonly string[] =>
  recentLogs.get(instance) ?? [];

/** Leaves one processor to the page. */
export function pickPoolSize(
  width: number,
  height: number,
  pipeline: keyof typeof POOL_SIZE_CAPS = "mediapackage",
): number {
  const device: { hardwareConcurrency?: number; deviceMemory?: number } = globalThis.navigator ?? {};
  const caps = POOL_SIZE_CAPS[pipeline];
  const memoryCap = (device.deviceMemory ?? Infinity) <= LOW_MEMORY_GB ? caps.lowMemory : Infinity;
  const resolutionCap = width * height > LARGE_FRAME_PIXELS ? caps.above4K : Infinity;
  return Math.max(1, Math.min((device.hardwareConcurrency || 4) - 1, memoryCap, resolutionCap, caps.ceiling));
}

/** Runs a job on one of the pool's instances. Without a pool the job gets none, and uses the shared one. */
export async function withPoolInstance<Result>(
  pool: FFmpegPool | undefined,
  job: (instance: FfmpegInstance | undefined) => Promise<Result>,
): Promise<Result> {
  if (!pool) return job(undefined);
  const instance = await pool.acquire();
  let failed = true;
  try {
    const result = await job(instance);
    failed = false;
    return result;
  } finally {
    pool.release(instance, { failed });
  }
}

/** At most `size` instances, each lent to one job at a time, first come, first served. */
export class FFmpegPool {
  /** Every live instance, with the number of jobs it has done. */
  private readonly useCount = new Map<FfmpegInstance, number>();
  private readonly idle: FfmpegInstance[] = [];
  private readonly waiters: Waiter[] = [];
  private readonly loading = new Set<FfmpegInstance>();
  private destroyed = false;

  constructor(
    readonly size: number,
    private readonly config: FfmpegConfig,
  ) {}

  /** Loads all missing instances at once. Rejects with the first failure; the pool stays usable. */
  async prewarm(): Promise<void> {
    const fills = Array.from({ length: this.vacancies }, () => this.fill());
    await Promise.allSettled(fills);
    for (const fill of fills) await fill;
  }

  acquire(): Promise<FfmpegInstance> {
    if (this.destroyed) return Promise.reject(destroyedError());
    const idle = this.idle.shift();
    if (idle) return Promise.resolve(idle);
    return new Promise((resolve, reject) => {
      this.waiters.push({ resolve, reject });
      this.fillForWaiter();
    });
  }

  /** An instance whose job failed never serves another. */
  release(instance: FfmpegInstance, { failed = false } = {}): void {
    const uses = (this.useCount.get(instance) ?? 0) + 1;
    if (this.destroyed || failed || uses >= MAX_JOBS_PER_INSTANCE) {
      this.drop(instance);
      this.fillForWaiter();
      return;
    }
    this.useCount.set(instance, uses);
    this.offer(instance);
  }

  destroy(): void {
    this.destroyed = true;
    for (const instance of [...this.useCount.keys(), ...this.loading]) this.drop(instance);
    this.idle.length = 0;
    for (const waiter of this.waiters.splice(0)) waiter.reject(destroyedError());
  }

  private get vacancies(): number {
    return this.destroyed ? 0 : this.size - this.useCount.size - this.loading.size;
  }

  /** Ends an instance. Another one takes its place when it is needed. */
  drop(instance: FfmpegInstance): void {
    instance.terminate();
    this.useCount.delete(instance);
  }

  private offer(instance: FfmpegInstance): void {
    const waiter = this.waiters.shift();
    if (waiter) waiter.resolve(instance);
    else this.idle.push(instance);
  }

  private fillForWaiter(): void {
    // The failure reaches a waiter.
    if (this.waiters.length > 0 && this.vacancies > 0) this.fill().catch(() => {});
  }

  /** Loads an instance for whoever waits longest, or for later. */
  async fill(): Promise<void> {
    let instance: FfmpegInstance | undefined;
    try {
      instance = await this.load();
    } catch (error) {
      if (this.destroyed) return;
      this.waiters.shift()?.reject(error);
      // With no instance left, nothing else would ever wake the other waiters.
      this.fillForWaiter();
      throw error;
    }
    if (instance) this.offer(instance);
  }

  /** Resolves with undefined when the pool was destroyed meanwhile. */
  async load(): Promise<FfmpegInstance | undefined> {
    const instance = await this.createInstance(this.size - this.vacancies);
    this.loading.delete(instance);
    if (this.destroyed) {
      this.drop(instance);
      return undefined;
    }
    this.useCount.set(instance, 0);
    return instance;
  }

  /** `ordinal` counts the pool's instances from 0. */
  async createInstance(ordinal: number): Promise<FfmpegInstance> {
    const worker = `worker ${ordinal + 1}/${this.size}`;
    const startedAt = performance.now();
    console.info(`[FFmpegPool] loading ${worker}`);
    const instance = newLoggedInstance();
    this.loading.add(instance);
    // Once loaded, it counts as such until the pool has taken it: another load in between would be one too many.
    await instance.load(this.config).catch((error: unknown) => {
      this.loading.delete(instance);
      throw error;
    });
    console.info(`[FFmpegPool] ${worker} ready (${Math.round(performance.now() - startedAt)}ms)`);
    return instance;
  }
}

const destroyedError = () => new Error("FFmpegPool: destroyed");

function newLoggedInstance(): FfmpegInstance {
  const instance = new FfmpegInstance();
  const lines: string[] = [];
  recentLogs.set(instance, lines);
  instance.onLog((line) => {
    if (lines.push(line) > KEPT_LOG_LINES) lines.shift();
  });
  echoErrorLines(instance, "[FFmpegPool]");
  return instance;
}
