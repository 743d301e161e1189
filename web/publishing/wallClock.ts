/**
 * Milliseconds since the epoch on the high-resolution clock of this page or worker. It stands still while the computer
 * sleeps, so a worker that is made afterwards is ahead of its page by that time.
 */
export const wallNowMs = () => performance.timeOrigin + performance.now();

/** How far the clock here is ahead of another thread's, learnt from messages that bear the time of their sending. */
export class ClockLead {
  /** Too long by the quickest delivery so far. */
  ms = Number.POSITIVE_INFINITY;

  learn(sentMs: number, receivedMs: number): void {
    this.ms = Math.min(this.ms, receivedMs - sentMs);
  }
}
