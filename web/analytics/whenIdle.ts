const LATEST_MS = 2_000;

const waiting = new Set<() => void>();

function runAll(): void {
  for (const task of [...waiting]) {
    waiting.delete(task);
    try {
      task();
    } catch {
      // Nobody waits for it; the others still run.
    }
  }
}

/** Runs what nobody waits for between the page's other work, and what is left when the page goes. */
export function whenIdle(task: () => void): void {
  waiting.add(task);
  if (waiting.size > 1) return;
  window.addEventListener("pagehide", runAll, { once: true });
  if (window.requestIdleCallback) window.requestIdleCallback(runAll, { timeout: LATEST_MS });
  else setTimeout(runAll, LATEST_MS / 10);
}
