/*
 * Runs one timer for all outputs: the first one added starts it, and removing the last stops it
 * and lets the source rest. Each tick sends at most one picture and every 10 ms audio block that
 * is due, pulled once from the source and shared by the outputs. Source, limit and rate are read
 * anew each time, so they can change while it runs.
 */
import { MIN_FRAME_GAP_MS } from "./frameTimes";
import type { MediaSource } from "./mediaSource";
import { blackFrame, type Picture, type Size } from "./picture";
import { BLOCK_FRAMES } from "./sampleQueue";
import type { AudioSource } from "./wrtc";

export interface MediaOutput {
  video: { onFrame(picture: Picture): void };
  audio: AudioSource;
}

const SILENCE = new Int16Array(BLOCK_FRAMES * 2);
/** After a stall (a suspended machine, a long synchronous call) the missed audio is left out. */
const MAX_LATE_BLOCKS = 20;

/** Takes frames and audio from the source at a steady rate and gives them to every output. */
export class MediaFeed {
  source: MediaSource | undefined;
  limit: Size;
  fps: number;
  isAudioEnabled = true;

  private readonly outputs = new Set<MediaOutput>();
  private timer: NodeJS.Timeout | undefined;
  private nextFrameAt = 0;
  private nextBlockAt = 0;
  private black: Picture;

  constructor(limit: Size, fps: number) {
    this.limit = limit;
    this.fps = fps;
    this.black = blackFrame(limit);
  }

  add(output: MediaOutput): void {
    this.outputs.add(output);
    if (this.timer) return;
    this.nextFrameAt = this.nextBlockAt = performance.now();
    this.tick();
  }

  remove(output: MediaOutput): void {
    if (!this.outputs.delete(output) || this.outputs.size > 0) return;
    clearTimeout(this.timer);
    this.timer = undefined;
    this.source?.rest();
  }

  private readonly tick = (): void => {
    const now = performance.now();
    if (now >= this.nextFrameAt) {
      this.sendPicture();
      // Keeps to the schedule unless that is too close: at 25 fps, a frame due at 100 but sent by
      // 150 is followed at 158, not 140.
      this.nextFrameAt = Math.max(this.nextFrameAt + 1000 / this.fps, performance.now() + MIN_FRAME_GAP_MS);
    }
    if (now - this.nextBlockAt > MAX_LATE_BLOCKS * 10) this.nextBlockAt = now;
    for (; this.nextBlockAt <= now; this.nextBlockAt += 10) this.sendSamples();
    // Waiting 10 ms beyond the next block's due time lets one wake-up send two blocks, unless a
    // frame is due sooner.
    this.timer = setTimeout(this.tick, Math.min(this.nextFrameAt, this.nextBlockAt + 10) - performance.now());
  };

  private sendPicture(): void {
    if (this.black.width !== this.limit.width || this.black.height !== this.limit.height) {
      this.black = blackFrame(this.limit);
    }
    // Asked before `isInterrupted`, because this call is what starts a source or moves it on. An
    // interrupted source sends nothing, not even black.
    const picture = this.source?.picture(this.limit, this.fps) ?? this.black;
    if (this.source?.isInterrupted) return;
    for (const { video } of this.outputs) video.onFrame(picture);
  }

  private sendSamples(): void {
    const samples = this.source?.samples();
    const block = {
      samples: (this.isAudioEnabled && samples) || SILENCE,
      sampleRate: 48_000,
      bitsPerSample: 16,
      channelCount: 2,
      numberOfFrames: BLOCK_FRAMES,
    };
    for (const { audio } of this.outputs) audio.onData(block);
  }
}
