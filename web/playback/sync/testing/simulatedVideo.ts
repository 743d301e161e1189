import type { TimeRange } from "../bufferedRanges";

const TICK_MS = 10;
const TIME_UPDATE_MS = 250;

/**
 * A video element on (fake) timers. As in a browser, its properties change at once and its events follow
 * later; a seek takes time, and playback waits wherever nothing is buffered.
 */
export class SimulatedVideo extends EventTarget {
  readonly dataset: Record<string, string> = {};
  /** The target of every seek so far. */
  readonly seeks: number[] = [];
  duration = 60;
  paused = true;
  muted = false;
  /** False makes every start fail, as in iOS's Low Power Mode until the viewer taps. */
  mayPlay = true;
  seeking = false;
  readyState = 4;
  networkState = 1;
  ranges: TimeRange[] = [[0, 60]];
  seekMs = 50;
  /** False makes a seek of the paused element present no frame. */
  presentsAfterSeek = true;
  /** Not every browser reports a seek as waiting. */
  firesWaiting = true;
  private time = 0;
  private rate = 1;
  private seekDoneAt = 0;
  private lastTimeUpdateAt = 0;
  private shownFrame = -1;
  private nextCallbackId = 1;
  private readonly frameCallbacks = new Map<number, VideoFrameRequestCallback>();

  constructor(readonly fps = 25) {
    super();
    this.dataset.frameRate = String(fps);
    setInterval(() => this.tick(), TICK_MS);
  }

  get element(): HTMLVideoElement {
    return this as unknown as HTMLVideoElement;
  }

  get frame(): number {
    return Math.floor(Math.min(this.time, this.duration - 0.001) * this.fps);
  }

  get ended(): boolean {
    return this.time >= this.duration;
  }

  get buffered() {
    return asTimeRanges(this.ranges);
  }

  get seekable() {
    return asTimeRanges([[0, this.duration]]);
  }

  get currentTime(): number {
    return this.time;
  }

  set currentTime(time: number) {
    this.time = Math.min(time, this.duration);
    this.seeks.push(time);
    this.seeking = true;
    this.seekDoneAt = performance.now() + this.seekMs;
    this.fire("seeking");
    this.setReady(false);
  }

  get playbackRate(): number {
    return this.rate;
  }

  set playbackRate(rate: number) {
    this.rate = rate;
    this.fire("ratechange");
  }

  async play(): Promise<void> {
    if (!this.mayPlay) throw new DOMException("", "NotAllowedError");
    if (this.ended) this.currentTime = 0;
    if (!this.paused) return;
    this.paused = false;
    this.fire("play", this.readyState > 2 ? "playing" : "waiting");
  }

  pause(): void {
    if (this.paused) return;
    this.paused = true;
    this.fire("timeupdate", "pause");
  }

  /** Takes the source away, as hls.js does when it is destroyed. */
  unload(): void {
    Object.assign(this, { networkState: 0, readyState: 0, paused: true, ranges: [], duration: Number.NaN });
    this.time = 0;
    this.fire("emptied");
  }

  /** Moves the playhead without any event, as a hiccup of the decoder does. */
  slip(seconds: number): void {
    this.time += seconds;
  }

  requestVideoFrameCallback(callback: VideoFrameRequestCallback): number {
    this.frameCallbacks.set(this.nextCallbackId, callback);
    return this.nextCallbackId++;
  }

  cancelVideoFrameCallback(id: number): void {
    this.frameCallbacks.delete(id);
  }

  fire(...types: string[]): void {
    for (const type of types) setTimeout(() => this.dispatchEvent(new Event(type)));
  }

  private tick(): void {
    const now = performance.now();
    const hasData = this.ranges.some(([start, end]) => start <= this.time && this.time <= end);
    if (!hasData || (this.seeking && now < this.seekDoneAt)) {
      this.setReady(false);
    } else if (this.seeking) {
      this.seeking = false;
      this.shownFrame = this.presentsAfterSeek ? -1 : this.frame;
      this.fire("timeupdate", "seeked");
      this.setReady(true);
      this.present(now);
    } else {
      this.setReady(true);
      if (!this.paused) this.advance(now);
    }
  }

  private advance(now: number): void {
    this.time = Math.min(this.duration, this.time + (this.rate * TICK_MS) / 1000);
    this.present(now);
    if (this.ended) {
      this.pause();
      this.fire("ended");
    } else if (now - this.lastTimeUpdateAt >= TIME_UPDATE_MS) {
      this.lastTimeUpdateAt = now;
      this.fire("timeupdate");
    }
  }

  private setReady(isReady: boolean): void {
    if (isReady === this.readyState > 2) return;
    this.readyState = isReady ? 4 : 1;
    if (isReady) this.fire("canplay");
    if (!this.paused && this.firesWaiting) this.fire(isReady ? "playing" : "waiting");
  }

  private present(now: number): void {
    if (this.frame === this.shownFrame) return;
    this.shownFrame = this.frame;
    const metadata = {
      mediaTime: this.frame / this.fps,
      expectedDisplayTime: now,
    } as VideoFrameCallbackMetadata;
    const callbacks = [...this.frameCallbacks.values()];
    this.frameCallbacks.clear();
    setTimeout(() => {
      for (const callback of callbacks) callback(now, metadata);
    });
  }
}

const asTimeRanges = (ranges: TimeRange[]) => ({
  length: ranges.length,
  start: (index: number) => ranges[index]?.[0],
  end: (index: number) => ranges[index]?.[1],
});
