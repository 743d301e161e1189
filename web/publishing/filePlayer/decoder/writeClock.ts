const MAX_LATE_MS = 50;
const FOLLOWED_SHARE = 1 / 32;

/**
 * Gives each written frame its time, in whole rising milliseconds. Viewers' browsers show frames by these times, and
 * leave out one that comes too close to the next. So frames that play are as far apart as in the file, however
 * late each write was. No time lies ahead of its write: the browser would change it.
 */
export class WriteClock {
  private stampMs = -Infinity;
  private pts = -Infinity;
  private writtenMs = -Infinity;
  private writeCount = 0;

  /** False while a worker of the sender has yet to find out how its frames' times relate to these. */
  isMatched = true;

  next(wallMs: number, pts: number): number {
    const lateMs = wallMs - (this.stampMs + (pts - this.pts) * 1000);
    const isPlaying = pts > this.pts && Math.abs(lateMs) < MAX_LATE_MS;
    this.stampMs = isPlaying && lateMs > 0 ? wallMs - lateMs * (1 - FOLLOWED_SHARE) : wallMs;
    this.pts = pts;
    // Evenly spaced writes would give the stamper's vote no winner.
    const jitterMs = isPlaying && this.isMatched ? 0 : writeJitterMs(this.writeCount);
    this.writeCount += 1;
    this.writtenMs = Math.max(this.writtenMs + 1, Math.floor(this.stampMs) - jitterMs);
    return this.writtenMs;
  }
}

/** 0 to 5 ms, by MurmurHash3's finaliser. Whole milliseconds, because the encoder reports no finer ones. */
function writeJitterMs(counter: number): number {
  let hash = Math.imul(counter ^ (counter >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return ((hash ^ (hash >>> 16)) >>> 0) % 6;
}
