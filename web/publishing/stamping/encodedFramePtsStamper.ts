import { ClockLead } from "../wallClock";

export const PTS_STAMPER_TUNING = {
  logSize: 256,
  /** RTP times come in whole milliseconds, and the browser lets their offset drift by one now and then. */
  clusterWidthMs: 1.1,
  refinementGain: 0.2,
  voteFrames: 45,
  voteShare: 0.8,
  lookBackMs: 2_000,
  unlockAfterMisses: 10,
  minMatchWindowMs: 3.5,
  matchWindowShare: 0.11,
  maxWriteLeadMs: 150,
  fallbackLeadMs: 12,
} as const;

const TUNING = PTS_STAMPER_TUNING;
const RTP_TICKS_PER_MS = 90;

/** Turns 32-bit RTP timestamps into a count that keeps rising across the wrap. */
export class RtpTimestampUnwrapper {
  private last: number | null = null;
  private cycles = 0;

  unwrap(timestamp: number): number {
    const value = timestamp >>> 0;
    const step = value - (this.last ?? value);
    if (step < -(2 ** 31)) this.cycles += 1;
    else if (step > 2 ** 31) this.cycles -= 1;
    this.last = value;
    return this.cycles * 2 ** 32 + value;
  }

  /** @public */
  reset(): void {
    this.last = null;
    this.cycles = 0;
  }
}

interface Note {
  wallMs: number;
  pts: number;
}

/**
 * Names the file time of each encoded frame. The encoder only tells a frame's RTP time, which differs from the
 * time of its write into the track by an unknown constant. A vote finds that constant; until it has, the frame
 * gets the last draw before its estimated capture time.
 */
export class EncodedFramePtsStamper {
  private readonly unwrapper = new RtpTimestampUnwrapper();
  private minOffsetMs = Infinity;
  /** Of the clock here, before that of the thread which writes the notes. */
  private readonly lead = new ClockLead();
  private readonly draws: Note[] = [];
  private readonly writes: Note[] = [];
  private readonly recent: { rtpMs: number; encodedMs: number }[] = [];
  private lock: { wallMs: number; offsetMs: number } | null = null;
  private misses = 0;

  constructor(private readonly logSize: number = TUNING.logSize) {}

  /** Whether the constant is known. */
  get isMatched(): boolean {
    return this.lock !== null && this.misses < TUNING.unlockAfterMisses;
  }

  noteDraw(wallMs: number, pts: number, receivedMs: number): void {
    if (!isValidNote(wallMs, pts)) return;
    this.lead.learn(wallMs, receivedMs);
    const at = this.draws.findLastIndex((draw) => draw.wallMs <= wallMs) + 1;
    if (at === this.draws.length && this.draws.at(-1)?.pts === pts) return;
    this.draws.splice(at, 0, { wallMs, pts });
    trim(this.draws, this.logSize);
  }

  noteWrite(wallMs: number, pts: number, receivedMs: number): void {
    if (!isValidNote(wallMs, pts) || wallMs < (this.writes.at(-1)?.wallMs ?? -Infinity)) return;
    this.writes.push({ wallMs, pts });
    trim(this.writes, this.logSize);
    this.noteDraw(wallMs, pts, receivedMs);
  }

  stamp(rtp: number, encodedMs: number): number | null {
    const rtpMs = this.unwrapper.unwrap(rtp) / RTP_TICKS_PER_MS;
    this.minOffsetMs = Math.min(this.minOffsetMs, encodedMs - rtpMs);
    const matched = this.writes.length > 0 ? this.matchWrite(rtpMs, encodedMs) : null;
    const capturedMs = rtpMs + this.minOffsetMs + TUNING.fallbackLeadMs - this.lead.ms;
    return matched ?? this.draws.findLast(({ wallMs }) => wallMs <= capturedMs)?.pts ?? null;
  }

  private matchWrite(rtpMs: number, encodedMs: number): number | null {
    this.recent.push({ rtpMs, encodedMs });
    trim(this.recent, TUNING.voteFrames);
    if (this.misses >= TUNING.unlockAfterMisses) this.lock = null;
    if (!this.lock) {
      const offsetMs = this.voteOffset();
      if (offsetMs === null) return null;
      this.lock = { wallMs: -Infinity, offsetMs };
      this.misses = 0;
    }
    const { lock } = this;
    const expectedMs = rtpMs - lock.offsetMs;
    const gapMs = Number.isFinite(lock.wallMs) ? expectedMs - lock.wallMs : 0;
    const windowMs = Math.max(TUNING.minMatchWindowMs, TUNING.matchWindowShare * gapMs);
    const inWindow = this.writes.filter(
      ({ wallMs }) => wallMs > lock.wallMs && wallMs >= expectedMs - windowMs,
    );
    const write = closestTo(expectedMs, inWindow);
    if (!write || write.wallMs - expectedMs > TUNING.maxWriteLeadMs) {
      this.misses += 1;
      return null;
    }
    const errorMs = expectedMs - write.wallMs;
    const gain = Math.abs(errorMs) <= TUNING.clusterWidthMs ? TUNING.refinementGain : 1;
    this.lock = { wallMs: write.wallMs, offsetMs: lock.offsetMs + gain * errorMs };
    this.misses = 0;
    return write.pts;
  }

  /** Pairs each recent frame with each write before it. Only the true offset is the same for all of them. */
  private voteOffset(): number | null {
    if (this.recent.length < TUNING.voteFrames) return null;
    const offsets = this.recent
      .flatMap(({ rtpMs, encodedMs }) => {
        const latestMs = encodedMs - this.lead.ms;
        return this.writes
          .filter(({ wallMs }) => wallMs <= latestMs && wallMs >= latestMs - TUNING.lookBackMs)
          .map(({ wallMs }) => rtpMs - wallMs);
      })
      .sort((a, b) => a - b);
    const { count, value } = densestCluster(offsets);
    if (count < TUNING.voteShare * TUNING.voteFrames) return null;
    const rival = densestCluster(offsets.filter((one) => Math.abs(one - value) > 2 * TUNING.clusterWidthMs));
    return rival.count <= count / 2 ? value : null;
  }
}

const isValidNote = (wallMs: number, pts: number) =>
  Number.isFinite(wallMs) && Number.isFinite(pts) && pts >= 0;

function trim(log: unknown[], size: number): void {
  if (log.length > size) log.shift();
}

/** Late frames are written right behind each other. */
const closestTo = (wallMs: number, ascending: readonly Note[]): Note | undefined =>
  ascending.find(
    (note, index) =>
      Math.abs(note.wallMs - wallMs) <= Math.abs((ascending[index + 1]?.wallMs ?? Infinity) - wallMs),
  );

function densestCluster(ascending: readonly number[]): { count: number; value: number } {
  let best = { count: 0, value: 0 };
  let end = 0;
  for (const [start, first] of ascending.entries()) {
    while ((ascending[end] ?? Infinity) <= first + TUNING.clusterWidthMs) end += 1;
    const count = end - start;
    if (count > best.count) best = { count, value: ascending[start + Math.floor(count / 2)] ?? first };
  }
  return best;
}
