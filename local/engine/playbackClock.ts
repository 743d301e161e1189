export interface Timeline {
  /** Position of the first frame, in seconds. */
  startTime: number;
  frameDuration: number;
  frameCount: number;
}

/**
 * Which frame of a file is due. Only this model moves the position, so every call counts at once, however
 * long the decoder takes to follow.
 */
export class PlaybackClock {
  loops = false;
  /** Counts seeks, so that a consumer can skip the frames in between. */
  seeks = 0;
  private playing = false;
  private anchorFrame = 0;
  private anchorAt = 0;

  constructor(
    private readonly timeline: Timeline,
    private readonly nowSeconds = () => performance.now() / 1000,
  ) {}

  get isPlaying(): boolean {
    this.frame();
    return this.playing;
  }

  get currentTime(): number {
    return this.timeline.startTime + this.frame() * this.timeline.frameDuration;
  }

  frame(): number {
    const { frameCount, frameDuration } = this.timeline;
    if (!this.playing) return this.anchorFrame;
    const frame = this.anchorFrame + (this.nowSeconds() - this.anchorAt) / frameDuration;
    if (frame < frameCount) return Math.floor(frame);
    if (this.loops) return Math.floor(frame % frameCount);
    this.stopAt(frameCount - 1);
    return frameCount - 1;
  }

  play(): void {
    if (this.isPlaying) return;
    if (this.anchorFrame === this.timeline.frameCount - 1) this.anchorFrame = 0;
    this.anchorAt = this.nowSeconds();
    this.playing = true;
  }

  pause(): void {
    this.stopAt(this.frame());
  }

  seekTo(seconds: number): void {
    const frame = Math.round((seconds - this.timeline.startTime) / this.timeline.frameDuration);
    this.anchorFrame = Math.min(Math.max(frame, 0), this.timeline.frameCount - 1);
    this.anchorAt = this.nowSeconds();
    this.seeks++;
  }

  /** For files that hold fewer frames than they say. */
  endsAfter(frame: number): void {
    this.timeline.frameCount = frame + 1;
    this.anchorFrame = Math.min(this.anchorFrame, frame);
  }

  step(frames: number): void {
    this.stopAt(Math.min(Math.max(this.frame() + frames, 0), this.timeline.frameCount - 1));
  }

  private stopAt(frame: number): void {
    this.anchorFrame = frame;
    this.playing = false;
  }
}
