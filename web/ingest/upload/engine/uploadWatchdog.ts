const DEFAULT_STALL_MS = 180_000;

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

export interface UploadWatchdogSettings {
  stallMs: number;
  /** A page that was hidden for `minHiddenMs` was throttled or asleep, and gets this long to make progress again. */
  resumeGraceMs: number;
  minHiddenMs: number;
  slowStepMs: number;
  tickMs: number;
}

export function uploadWatchdogSettings(stallMs = DEFAULT_STALL_MS): UploadWatchdogSettings {
  const third = Math.round(stallMs / 3);
  return {
    stallMs,
    resumeGraceMs: third,
    minHiddenMs: third,
    slowStepMs: third,
    tickMs: Math.min(5_000, third),
  };
}

export interface UploadWatchdogOptions extends UploadWatchdogSettings {
  /** On the clock of `performance.now`. */
  lastProgressAt(): number;
  step(): string | undefined;
  isOver(): boolean;
  onStall(error: UploadStalledError): void;
  doc?: Pick<Document, "hidden" | "addEventListener" | "removeEventListener">;
}

/** Reports one stall, and never while the page is hidden. Returns the stop function. */
export function startUploadWatchdog(options: UploadWatchdogOptions): () => void {
  const { stallMs, resumeGraceMs, minHiddenMs, slowStepMs, tickMs, doc = document } = options;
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
    if (hiddenSince !== undefined && now - hiddenSince >= minHiddenMs) resumedAt = now;
    hiddenSince = undefined;
    if (resumedAt !== undefined && options.lastProgressAt() >= resumedAt) resumedAt = undefined;

    const idleMs = now - options.lastProgressAt();
    const step = options.step() ?? "unknown step";
    if (resumedAt === undefined ? idleMs >= stallMs : now - resumedAt >= resumeGraceMs) {
      stop();
      options.onStall(new UploadStalledError(idleMs, step));
    } else if (idleMs >= slowStepMs && now - lastSlowWarning >= slowStepMs) {
      lastSlowWarning = now;
      console.warn(`[HLS] no upload progress for ${Math.round(idleMs / 1000)} s — waiting on: ${step}`);
    }
  }

  function stop(): void {
    clearInterval(timer);
    doc.removeEventListener("visibilitychange", check);
    doc.removeEventListener("resume", check);
  }

  const timer = setInterval(check, tickMs);
  doc.addEventListener("visibilitychange", check);
  doc.addEventListener("resume", check);
  return stop;
}
