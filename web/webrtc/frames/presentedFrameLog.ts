import type { FrameTime } from "./ptsRing";

export const PRESENTED_FRAME_LOG_TUNING = {
  size: 32,
  rtpClockHz: 90_000,
  /** 1/60 s. */
  resolverToleranceTicks: 1_500,
  /** Browsers round the media times that they report. */
  sameTimeSeconds: 0.001,
  /** Of a stream whose trailers name no frame rate. */
  assumedFps: 30,
  frozenAfterFrames: 3,
  frameClockSamples: 15,
  minFrameClockSamples: 3,
  frameClockSpreadSeconds: 1 / 60,
} as const;

const TUNING = PRESENTED_FRAME_LOG_TUNING;

export interface PresentedFrame {
  /** On the page's monotonic clock, like the times of presses. */
  presentedAt: number;
  pts: number;
  fps: number | null;
  rtp?: number;
  mediaTime?: number;
}

export interface PressedFrame {
  at: number;
  /** Of the frame that the element would draw at the press. */
  mediaTime: number;
  /** The screen already showed the frame after it. */
  ahead?: boolean;
  diff?: number | null;
  image?: HTMLCanvasElement;
}

export type RtpResolver = (rtp: number, tolerance: number) => FrameTime | null;

type MappedFrame = PresentedFrame & { rtp: number; mediaTime: number };

const isMapped = (frame: PresentedFrame): frame is MappedFrame =>
  frame.rtp !== undefined && frame.mediaTime !== undefined;

/** Which file frames were on screen lately, and above all at a press, so that a pause lands on what was seen. */
export class PresentedFrameLog {
  /** Sorted by presentation time. */
  private frames: PresentedFrame[] = [];
  private readonly waiters = new Set<() => void>();
  private press: PressedFrame | null = null;
  /** Kept, because a press may be held for longer than frames are remembered. */
  private pressedFrame: FrameTime | null = null;
  /** Some browsers report the same media time for every frame of a live stream. */
  private mediaClock: "unknown" | "advancing" | "frozen" = "unknown";
  private sameMediaTimeFrames = 0;
  private frameClockOffsets: number[] = [];
  private resolver: RtpResolver | null = null;
  private readonly size: number;

  constructor(size: number = TUNING.size) {
    this.size = Math.max(1, size);
  }

  noteFrame(presentedAt: number, pts: number, fps: number | null, rtp?: number, mediaTime?: number): void {
    this.note({
      presentedAt,
      pts,
      fps,
      ...(rtp !== undefined && { rtp }),
      ...(mediaTime !== undefined && { mediaTime }),
    });
  }

  note(frame: PresentedFrame): void {
    if (!Number.isFinite(frame.presentedAt) || !(frame.pts >= 0) || frame.pts === Number.POSITIVE_INFINITY) {
      return;
    }
    const { frames } = this;
    const [oldest] = frames;
    const isTooLate =
      frames.length >= this.size && oldest !== undefined && frame.presentedAt < oldest.presentedAt;
    if (!isTooLate) {
      this.checkMediaClock(frame);
      if (frames.length >= this.size) frames.shift();
      const before = frames.findLastIndex((known) => known.presentedAt <= frame.presentedAt);
      frames.splice(before + 1, 0, frame);
      // The pressed frame's own callback may come after the press.
      if (this.press && (!this.pressedFrame || this.isAt(frame, this.press.mediaTime))) this.resolvePress();
    }
    for (const wake of [...this.waiters]) wake();
  }

  private checkMediaClock(frame: PresentedFrame): void {
    const previous = this.latest();
    if (this.mediaClock === "advancing" || !previous || !isMapped(previous) || !isMapped(frame)) return;
    if (frame.rtp === previous.rtp) return;
    if (frame.mediaTime !== previous.mediaTime) {
      this.mediaClock = "advancing";
      return;
    }
    this.sameMediaTimeFrames += 1;
    if (this.sameMediaTimeFrames >= TUNING.frozenAfterFrames) this.mediaClock = "frozen";
  }

  latest(): PresentedFrame | null {
    return this.frames.at(-1) ?? null;
  }

  at(time: number): PresentedFrame | null {
    return this.frames.findLast(({ presentedAt }) => presentedAt <= time) ?? null;
  }

  /** Resolves with the first frame presented after the time, or when the wait runs out. */
  waitPast(time: number, timeoutMs: number): Promise<void> {
    const isPast = () => (this.latest()?.presentedAt ?? Number.NEGATIVE_INFINITY) > time;
    if (isPast()) return Promise.resolve();
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer);
        this.waiters.delete(look);
        resolve();
      };
      const look = () => {
        if (isPast()) end();
      };
      const timer = setTimeout(end, timeoutMs);
      this.waiters.add(look);
    });
  }

  setRtpResolver(resolver: RtpResolver | null): void {
    this.resolver = resolver;
  }

  /** True while only decoded frames can provide the displayed frame's time. */
  wantsFrameClock(): boolean {
    return this.mediaClock === "frozen";
  }

  noteFrameClock(rtp: number, frameSeconds: number): void {
    const offset = frameSeconds - (rtp >>> 0) / TUNING.rtpClockHz;
    if (!Number.isFinite(rtp) || !Number.isFinite(offset)) return;
    this.frameClockOffsets.push(offset);
    if (this.frameClockOffsets.length > TUNING.frameClockSamples) this.frameClockOffsets.shift();
  }

  /** Nothing until most samples agree: a decoded frame can be one behind the frame it was taken for. */
  private frameClockOffset(): number | null {
    const sorted = this.frameClockOffsets.toSorted((a, b) => a - b);
    const median = sorted[Math.floor(sorted.length / 2)];
    if (median === undefined || sorted.length < TUNING.minFrameClockSamples) return null;
    const near = sorted.filter((one) => Math.abs(one - median) <= TUNING.frameClockSpreadSeconds).length;
    return near >= TUNING.minFrameClockSamples && near * 2 > sorted.length ? median : null;
  }

  notePressFrame(press: PressedFrame): void {
    if (!Number.isFinite(press.at) || !Number.isFinite(press.mediaTime)) return;
    this.press = press;
    this.resolvePress();
  }

  private resolvePress(): void {
    if (!this.press) return;
    const { mediaTime, ahead } = this.press;
    const frame = this.frameAtMediaTime(mediaTime);
    const next =
      ahead && frame ? this.frameAtMediaTime(mediaTime + 1 / (frame.fps ?? TUNING.assumedFps)) : null;
    this.pressedFrame = frame && next && next.pts > frame.pts ? next : frame;
  }

  private isAt({ mediaTime }: PresentedFrame, time: number): boolean {
    return (
      this.mediaClock !== "frozen" &&
      mediaTime !== undefined &&
      Math.abs(mediaTime - time) < TUNING.sameTimeSeconds
    );
  }

  private pressAt(at: number): PressedFrame | null {
    return this.press?.at === at ? this.press : null;
  }

  canResolveMediaTime(): boolean {
    if (!this.resolver) return false;
    return this.mediaClock !== "frozen" || this.frameClockOffset() !== null;
  }

  latestMapped(): MappedFrame | null {
    return this.frames.findLast(isMapped) ?? null;
  }

  frameAtMediaTime(mediaTime: number): FrameTime | null {
    if (!this.canResolveMediaTime() || !Number.isFinite(mediaTime)) return null;
    const logged = this.frames.findLast((frame) => this.isAt(frame, mediaTime));
    if (logged) return { pts: logged.pts, fps: logged.fps };
    const rtp = this.rtpAtMediaTime(mediaTime);
    return rtp === null ? null : (this.resolver?.(rtp >>> 0, TUNING.resolverToleranceTicks) ?? null);
  }

  private rtpAtMediaTime(mediaTime: number): number | null {
    if (this.mediaClock === "frozen") {
      const offset = this.frameClockOffset();
      return offset === null ? null : Math.round((mediaTime - offset) * TUNING.rtpClockHz);
    }
    const known = this.latestMapped();
    return known && known.rtp + Math.round((mediaTime - known.mediaTime) * TUNING.rtpClockHz);
  }

  frameAtPress(at: number): FrameTime | null {
    const press = this.pressAt(at);
    if (!press) return null;
    this.describePress(press, this.pressedFrame);
    return this.pressedFrame;
  }

  private describePress({ at, mediaTime, diff, ahead }: PressedFrame, frame: FrameTime | null): void {
    const mapped = this.latestMapped();
    const logged = mapped
      ? `latest frame: media time ${mapped.mediaTime}, rtp ${mapped.rtp}, pts ${mapped.pts}, ${Math.round(at - mapped.presentedAt)} ms before`
      : "no logged frame";
    console.debug(
      `[webrtc pause] press at media time ${mediaTime}; ${logged}; ${diff ?? "?"} pixels differ, ahead: ${ahead ?? false}; result ${frame?.pts ?? "none"}; media clock ${this.mediaClock}`,
    );
  }

  pressPicture(at: number): HTMLCanvasElement | null {
    return this.pressAt(at)?.image ?? null;
  }

  /** The frame shown at a press, together with its file time. */
  pressImage(at: number): { image: HTMLCanvasElement; pts: number } | null {
    const image = this.pressPicture(at);
    const frame = image && this.frameAtPress(at);
    return frame ? { image, pts: frame.pts } : null;
  }

  clear(): void {
    this.frames = [];
    this.press = null;
    this.pressedFrame = null;
    this.mediaClock = "unknown";
    this.sameMediaTimeFrames = 0;
    this.frameClockOffsets = [];
  }
}
