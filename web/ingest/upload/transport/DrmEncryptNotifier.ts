import { isApiError } from "../../../api/errors";
import { mayPass } from "../../../lib/retry";

const BATCH_SIZE = 50;
const DRAIN_LIMIT_MS = 90_000;

type Send = (assetId: string, keys: string[]) => Promise<unknown>;

export function createDrmEncryptNotifier(encryptVia: string | undefined, assetId: string, send: Send) {
  return encryptVia === "notify" ? new DrmEncryptNotifier(assetId, send) : undefined;
}

/** Tells the service, in batches, which objects it can encrypt. Its sweep at completion covers what is lost here. */
export class DrmEncryptNotifier {
  private queue: string[] = [];
  private pumping = false;
  private disposed = false;
  private idleWaiters: (() => void)[] = [];
  /** A full batch or a flush ends the batch window early; only `dispose` ends a backoff. */
  private endWindow: (() => void) | undefined;
  private endWait: (() => void) | undefined;

  constructor(
    private readonly assetId: string,
    private readonly send: Send,
    private readonly batchWindowMs = 1_000,
    /** After one failure, two and so on; the last one for all that follow. */
    private readonly backoffMs: readonly number[] = [5_000, 30_000, 60_000],
  ) {}

  enqueue(name: string): void {
    if (this.disposed) return;
    if (this.queue.push(name) >= BATCH_SIZE) this.endWindow?.();
    if (!this.pumping) void this.pump();
  }

  /** Resolves when nothing is left to send. */
  flush(): Promise<void> {
    if (this.disposed || !this.pumping) return Promise.resolve();
    this.endWindow?.();
    return new Promise((resolve) => this.idleWaiters.push(resolve));
  }

  /** Flushes, but gives up after a while: the upload completes regardless. */
  async complete(): Promise<void> {
    const timer = setTimeout(() => {
      console.warn(
        `[HLS] drm-encrypt notify not drained after ${DRAIN_LIMIT_MS} ms — leaving the rest to the backend sweep`,
      );
      this.dispose();
    }, DRAIN_LIMIT_MS);
    await this.flush();
    clearTimeout(timer);
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    if (this.queue.length > 0) {
      console.warn(
        `[HLS] drm-encrypt notifier disposed with ${this.queue.length} unsent key(s) — upload ended`,
      );
    }
    this.queue = [];
    this.endWait?.();
    this.releaseWaiters();
  }

  private async pump(): Promise<void> {
    this.pumping = true;
    let failures = 0;
    let isRetrying = false;
    while (this.queue.length > 0) {
      const flushing = this.idleWaiters.length > 0;
      if (this.queue.length < BATCH_SIZE && !flushing && !isRetrying) {
        await this.wait(this.batchWindowMs, { isWindow: true });
        if (this.disposed) break;
      }
      const keys = this.queue.slice(0, BATCH_SIZE);
      isRetrying = false;
      try {
        await this.send(this.assetId, keys);
        failures = 0;
      } catch (error) {
        if (this.disposed) break;
        isRetrying = mayPass(error);
        if (isRetrying) {
          const askedMs = isApiError(error) ? error.retryAfterMs : undefined;
          const delayMs = askedMs ?? this.backoffMs[failures] ?? this.backoffMs.at(-1) ?? 0;
          failures += 1;
          console.warn(
            `[HLS] drm-encrypt notify failed (${keys.length} key(s) re-queued), retrying in ${delayMs} ms:`,
            error,
          );
          await this.wait(delayMs, { isWindow: false });
          continue;
        }
        console.error(
          `[HLS] drm-encrypt notify rejected — ${keys.length} key(s) left to the completion sweep:`,
          keys,
        );
      }
      this.queue.splice(0, keys.length);
    }
    this.pumping = false;
    this.releaseWaiters();
  }

  private wait(ms: number, { isWindow }: { isWindow: boolean }): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer);
        this.endWait = this.endWindow = undefined;
        resolve();
      };
      const timer = setTimeout(end, ms);
      this.endWait = end;
      if (isWindow) this.endWindow = end;
    });
  }

  private releaseWaiters(): void {
    for (const release of this.idleWaiters.splice(0)) release();
  }
}
