const REARM_SECONDS = 1;
const AT_END_SECONDS = 0.05;

export function endAction(atEnd: boolean, loop: boolean): "restart" | "hold" | "none" {
  if (!atEnd) return "none";
  return loop ? "restart" : "hold";
}

/** From a position this far before the end on, the next end counts again. */
export const hasLeftEnd = (position: number, duration: number): boolean =>
  position < duration - Math.min(REARM_SECONDS, duration / 2);

/** Lets the end of a file be acted on once, however many time updates report it. */
export class EndLatch {
  private handled = false;

  /** Returns true at an end that has not been consumed yet. */
  observe({ atEnd, rearm }: { atEnd: boolean; rearm: boolean }): boolean {
    if (atEnd) return !this.handled;
    if (rearm) this.release();
    return false;
  }

  consume(): void {
    this.handled = true;
  }

  release(): void {
    this.handled = false;
  }
}

export const endAtServedDuration = (position: number, served: number) => ({
  atEnd: position >= served,
  rearm: hasLeftEnd(position, served),
});

export const isAtServedEnd = (
  { currentTime, ended }: { currentTime: number; ended: boolean },
  served: number | undefined,
): boolean => ended || (served !== undefined && currentTime >= served - AT_END_SECONDS);
