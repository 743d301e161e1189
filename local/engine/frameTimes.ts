/** Frames that go to the encoder closer together than this can't be told apart by their RTP timestamps. */
export const MIN_FRAME_GAP_MS = 8;

/** Enough for the oldest packet that is still retransmitted. */
const REMEMBERED_FRAMES = 150;
const RTP_TICKS_PER_MS = 90;

interface CapturedFrame {
  fromMs: number;
  toMs: number;
  fileTime: number | undefined;
}

/**
 * Tells which time of the file an encoded frame shows. The encoder stamps a frame with the moment at which it
 * got it, and its sender reports tie those RTP timestamps to the wall clock.
 */
export class FrameTimes {
  private readonly frames: CapturedFrame[] = [];
  private report?: { rtp: number; atMs: number };

  constructor(private readonly nowMs = () => performance.timeOrigin + performance.now()) {}

  /** `encode` gives the frame to the encoder. Frames that come from no file have no time. */
  capture(fileTime: number | undefined, encode: () => void): void {
    const fromMs = this.nowMs();
    encode();
    if (this.frames.push({ fromMs, toMs: this.nowMs(), fileTime }) > REMEMBERED_FRAMES) this.frames.shift();
  }

  noteSenderReport(rtp: number, atMs: number): void {
    this.report = { rtp, atMs };
  }

  fileTimeAt(rtp: number): number | undefined {
    const { frames, report } = this;
    const [first] = frames;
    if (!first) return undefined;
    // Before the first report, only a file that has stood still so far leaves no doubt.
    if (!report)
      return frames.every(({ fileTime }) => fileTime === first.fileTime) ? first.fileTime : undefined;
    const atMs = report.atMs + ((rtp - report.rtp) | 0) / RTP_TICKS_PER_MS;
    const distance = ({ fromMs, toMs }: CapturedFrame) => Math.max(fromMs - atMs, atMs - toMs, 0);
    return frames.reduce((nearest, frame) => (distance(frame) < distance(nearest) ? frame : nearest))
      .fileTime;
  }
}
