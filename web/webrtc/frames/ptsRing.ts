export const PTS_RING_SLOTS = 120;

const LATEST_PTS = 0;
const IS_PRESENT = 1;
const WRITE_COUNT = 2;
const RTP_AT = 3;
const PTS_AT = RTP_AT + PTS_RING_SLOTS;
const FPS_AT = PTS_AT + PTS_RING_SLOTS;
const VALUES = FPS_AT + PTS_RING_SLOTS;

export interface FrameTime {
  pts: number;
  /** Null when unknown. */
  fps: number | null;
}

/**
 * Which source time each received frame shows, by the frame's RTP time. One worker writes it, the page reads it,
 * in shared memory without locks: a slot holds no valid RTP time while it is written, so that a reader who looks
 * twice never takes half an entry.
 */
export class PtsRing {
  private readonly values: Float64Array;

  constructor(buffer: SharedArrayBuffer | ArrayBuffer) {
    this.values = new Float64Array(buffer);
  }

  static readonly BYTES = VALUES * Float64Array.BYTES_PER_ELEMENT;

  write(rtp: number, pts: number, fps: number): void {
    const { values } = this;
    const count = values[WRITE_COUNT] ?? 0;
    const slot = count % PTS_RING_SLOTS;
    values[LATEST_PTS] = pts;
    values[IS_PRESENT] = 1;
    values[RTP_AT + slot] = Number.NaN;
    values[PTS_AT + slot] = pts;
    values[FPS_AT + slot] = fps;
    values[RTP_AT + slot] = rtp;
    values[WRITE_COUNT] = count + 1;
  }

  noteAbsent(): void {
    this.values[IS_PRESENT] = 0;
  }

  latestPts(): number | null {
    return this.values[IS_PRESENT] === 1 ? (this.values[LATEST_PTS] ?? null) : null;
  }

  private get used(): number {
    return Math.min(this.values[WRITE_COUNT] ?? 0, PTS_RING_SLOTS);
  }

  /** Fills `out` and returns true on an exact match, newest first. */
  lookupPtsInRing(rtp: number, out: FrameTime): boolean {
    const { values, used } = this;
    const count = values[WRITE_COUNT] ?? 0;
    for (let back = 1; back <= used; back++) {
      const slot = (count - back) % PTS_RING_SLOTS;
      if (values[RTP_AT + slot] !== rtp) continue;
      out.pts = values[PTS_AT + slot] ?? 0;
      out.fps = values[FPS_AT + slot] || null;
      return values[RTP_AT + slot] === rtp;
    }
    return false;
  }

  /** Complete entries only. */
  *entries(): Generator<{ rtp: number; pts: number; fps: number }> {
    const { values, used } = this;
    for (let slot = 0; slot < used; slot++) {
      const rtp = values[RTP_AT + slot] ?? Number.NaN;
      const pts = values[PTS_AT + slot] ?? 0;
      const fps = values[FPS_AT + slot] ?? 0;
      if (values[RTP_AT + slot] === rtp) yield { rtp, pts, fps };
    }
  }
}
