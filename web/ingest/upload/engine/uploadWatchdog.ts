const STALL_MS = 180_000;
const SLOW_STEP_MS = 60_000;
/** A page that was hidden for this long was throttled or asleep, and gets as long to make progress again. */
const RESUME_MS = 60_000;
const TICK_MS = 5_000;

/** A segment takes too long to encode. Requests have time limits of their own. */
export class UploadStalledError extends Error {
  override readonly name = "UploadStalledError";

  constructor(
    readonly idleMs: number,
    readonly step: string,
  ) {
    super(`Upload stalled: no progress for ${Math.round(idleMs / 1000)} s (${step})`);
  }
}

export interface UploadWatchdogOptions {
  /** On the clock of `performance.now`. */
  lastProgressAt(): number;
  step(): string;
  isOver(): boolean;
  onStall(error: UploadStalledError): void;
  doc?: Pick<Document, "hidden" | "addEventListener" | "removeEventListener">;
}

/** Reports one stall, and never while the page is hidden. Returns the stop function. */
export function startUploadWatchdog(options: UploadWatchdogOptions): () => void {
  const { doc = document } = options;
  let hiddenSince = doc.hidden ? performance.now() : undefined;
  let resumedAt: number | undefined;
  let lastSlowWarning = 0;

  function check(): void {
    const now = performance.now();
    if (options.isOver()) {
      stop();
      return;
    }
    if (doc.hidden) {
      hiddenSince ??= now;
      return;
    }
    if (hiddenSince !== undefined && now - hiddenSince >= RESUME_MS) resumedAt = now;
    hiddenSince = undefined;
    if (resumedAt !== undefined && options.lastProgressAt() >= resumedAt) resumedAt = undefined;

    const idleMs = now - options.lastProgressAt();
    const step = options.step();
    if (resumedAt === undefined ? idleMs >= STALL_MS : now - resumedAt >= RESUME_MS) {
      stop();
      options.onStall(new UploadStalledError(idleMs, step));
    } else if (idleMs >= SLOW_STEP_MS && now - lastSlowWarning >= SLOW_STEP_MS) {
      lastSlowWarning = now;
      console.warn(`[HLS] no upload progress for ${Math.round(idleMs / 1000)} s — waiting on: ${step}`);
    }
  }

  function stop(): void {
    clearInterval(timer);
    doc.removeEventListener("visibilitychange", check);
    doc.removeEventListener("resume", check);
  }

  const timer = setInterval(check, TICK_MS);
  doc.addEventListener("visibilitychange", check);
  doc.addEventListener("resume", check);
  return stop;
}
