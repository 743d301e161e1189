import { isBufferedAt, toTimeRanges } from "../../sync/bufferedRanges";

const WAIT = { windowMs: 4000, leastFillRate: 0.1, leastMs: 250, blindMs: 500, blindUntilMs: 2000 };
const BUFFERED_AHEAD_SECONDS = 0.5;
const RANGE_START_SLACK_SECONDS = 0.05;

export const isBufferedAhead = (element: HTMLMediaElement, time: number): boolean =>
  isBufferedAt(element, time, BUFFERED_AHEAD_SECONDS);

/** Watches how fast an element's buffer fills after a load, to tell when a position will be in it. */
export class FillingBuffer {
  private start: { at: number; bufferedEnd: number } | null = null;

  constructor(private readonly element: HTMLMediaElement) {}

  /** Playback has resumed after a load. */
  noteLoaded(now: number): void {
    this.start = { at: now, bufferedEnd: this.bufferedEnd() };
  }

  forget(): void {
    this.start = null;
  }

  /** How long until the buffer reaches the target; null when waiting is not worth it. */
  waitMs(target: number, now: number): number | null {
    if (!this.start) return null;
    const ageMs = now - this.start.at;
    const leftMs = WAIT.windowMs - ageMs;
    if (leftMs <= 0) return null;
    const bufferedEnd = this.bufferedEnd();
    // Net of playback, which moves the target on by one second per second.
    const fillRate = ageMs > 0 ? ((bufferedEnd - this.start.bufferedEnd) * 1000) / ageMs - 1 : 0;
    if (fillRate < WAIT.leastFillRate) {
      return ageMs < WAIT.blindUntilMs ? Math.min(WAIT.blindMs, leftMs) : null;
    }
    const neededMs = ((target + BUFFERED_AHEAD_SECONDS - bufferedEnd) / fillRate) * 1000;
    return neededMs <= leftMs ? Math.max(WAIT.leastMs, neededMs) : null;
  }

  private bufferedEnd(): number {
    const time = this.element.currentTime;
    const around = toTimeRanges(this.element.buffered).find(
      ([start, end]) => start <= time + RANGE_START_SLACK_SECONDS && end >= time,
    );
    return around?.[1] ?? time;
  }
}
