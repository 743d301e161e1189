const RESUME_GRACE_MS = 3_000;

/**
 * Whether the page's timers and frame callbacks can be trusted. Browsers throttle both in hidden and frozen pages,
 * and for a moment after such a page comes back everything looks stale. Times are of `performance.now()`: a clock
 * that is set must not make a page count as hidden.
 */
class PageVisibility {
  private isInstalled = false;
  private isFrozen = false;
  private resumedAt = 0;
  private readonly listeners = new Set<() => void>();

  private install(): void {
    if (this.isInstalled || typeof document === "undefined") return;
    this.isInstalled = true;
    document.addEventListener("visibilitychange", () => {
      if (!document.hidden) this.notePageResume();
    });
    document.addEventListener("freeze", () => {
      this.isFrozen = true;
    });
    document.addEventListener("resume", () => {
      this.isFrozen = false;
      this.notePageResume();
    });
  }

  isPageHidden(): boolean {
    this.install();
    return this.isFrozen || (typeof document !== "undefined" && document.hidden);
  }

  /** Also for callers that detect from their own late timers that the page was suspended. */
  notePageResume(now = performance.now()): void {
    this.resumedAt = now;
    for (const listener of [...this.listeners]) {
      try {
        listener();
      } catch (error) {
        console.error("[pageVisibility] resume listener failed:", error);
      }
    }
  }

  resumedRecently(now: number): boolean {
    return this.resumedAt > 0 && now - this.resumedAt < RESUME_GRACE_MS;
  }

  isPageInactive(now: number): boolean {
    return this.isPageHidden() || this.resumedRecently(now);
  }

  onPageResume(listener: () => void): () => void {
    this.install();
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
}

export const pageVisibility = new PageVisibility();
