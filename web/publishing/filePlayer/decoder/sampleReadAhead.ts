import type { VideoSample } from "./videoSampleTable";

const MAX_SAMPLES_AHEAD = 90;
const MAX_BYTES_HELD = 48 * 1024 * 1024;
const SLOW_READ_MS = 100;

export type ReadSample = (offset: number, size: number) => Promise<Uint8Array>;

/** Reads samples ahead of the decoder, so that a slow disk doesn't show as a stutter. */
export class SampleReadAhead {
  readonly stats = { slowReads: 0, maxReadMs: 0 };
  private readonly reads = new Map<VideoSample, Promise<Uint8Array>>();
  private next = 0;
  private bytesHeld = 0;

  constructor(
    private readonly samples: readonly VideoSample[],
    private readonly readSample: ReadSample,
    private readonly now: () => number,
  ) {}

  take(sample: VideoSample, index: number): Promise<Uint8Array> {
    if (index >= this.next) this.reset(index);
    this.topUp(index);
    const read = this.reads.get(sample);
    if (!read) return this.readSample(sample.offset, sample.size);
    this.reads.delete(sample);
    this.bytesHeld -= sample.size;
    this.topUp(index);
    return read;
  }

  reset(index: number): void {
    this.reads.clear();
    this.next = index;
    this.bytesHeld = 0;
  }

  private topUp(position: number): void {
    while (this.next < position + MAX_SAMPLES_AHEAD && this.bytesHeld < MAX_BYTES_HELD) {
      const sample = this.samples[this.next];
      if (!sample) return;
      const startedMs = this.now();
      const read = this.readSample(sample.offset, sample.size);
      // A failure is reported by whoever takes the read; after a seek nobody does.
      read.then(
        () => this.noteRead(this.now() - startedMs),
        () => {},
      );
      this.reads.set(sample, read);
      this.bytesHeld += sample.size;
      this.next += 1;
    }
  }

  private noteRead(durationMs: number): void {
    if (durationMs > SLOW_READ_MS) this.stats.slowReads += 1;
    this.stats.maxReadMs = Math.max(this.stats.maxReadMs, Math.round(durationMs));
  }
}
