import type { UpdateDownloadProgress } from "../../../shared/desktopUpdates";

export interface DownloadStall {
  reason: "no-first-progress" | "no-progress-advance";
  secondsSinceStart: number;
  lastProgress: UpdateDownloadProgress | null;
}

interface WatchdogSettings {
  onStall(stall: DownloadStall): void;
  /** Time allowed until the first progress event. */
  initialMs?: number;
  /** Time allowed without growth of the byte count. */
  stallMs?: number;
}

/** Watches one download at a time and fires at most once per `start`. */
export function createDownloadWatchdog({ onStall, initialMs = 60_000, stallMs = 30_000 }: WatchdogSettings) {
  let timer: NodeJS.Timeout | undefined;
  let startedAt = 0;
  let lastProgress: UpdateDownloadProgress | null = null;
  let mostTransferred = -1;
  let fired = false;

  function stop(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  function arm(reason: DownloadStall["reason"], delayMs: number): void {
    stop();
    timer = setTimeout(() => {
      stop();
      fired = true;
      onStall({ reason, secondsSinceStart: (Date.now() - startedAt) / 1000, lastProgress });
    }, delayMs);
  }

  return {
    /** Whether the latest download has stalled. */
    get fired(): boolean {
      return fired;
    },
    start(): void {
      fired = false;
      startedAt = Date.now();
      lastProgress = null;
      mostTransferred = -1;
      arm("no-first-progress", initialMs);
    },
    /** Ignored unless started: background downloads report their progress too. */
    tick(progress: UpdateDownloadProgress): void {
      if (!timer) return;
      lastProgress = progress;
      const { transferred = 0 } = progress;
      if (transferred <= mostTransferred) return;
      mostTransferred = transferred;
      arm("no-progress-advance", stallMs);
    },
    stop,
  };
}
