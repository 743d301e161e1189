const RATE = 48_000;
const CHANNELS = 2;
export const BLOCK_FRAMES = RATE / 100;
const BLOCK_BYTES = BLOCK_FRAMES * CHANNELS * 2;
/** Correcting smaller differences to the video would be heard as clicks. */
const TOLERATED_SECONDS = 0.08;

/** Decoded audio between the decoder, which delivers in chunks, and the output, which wants 10 ms blocks. */
export class SampleQueue {
  private readonly chunks: Buffer[] = [];

  constructor(
    /** Position of the first sample in the queue. */
    private startSeconds: number,
  ) {}

  add(chunk: Buffer): void {
    this.chunks.push(chunk);
  }

  take(positionSeconds: number): Int16Array | undefined {
    const lateSeconds = positionSeconds - this.startSeconds;
    if (lateSeconds < -TOLERATED_SECONDS) return undefined;
    if (lateSeconds > TOLERATED_SECONDS) {
      for (let blocks = Math.floor(lateSeconds * 100); blocks > 0 && this.nextBlock(); blocks--);
    }
    const block = this.nextBlock();
    // A copy of its own: the receiver wants aligned samples.
    return block && new Int16Array(new Uint8Array(block).buffer);
  }

  private nextBlock(): Buffer | undefined {
    while (this.chunks.length > 1 && (this.chunks[0]?.length ?? 0) < BLOCK_BYTES) {
      this.chunks.splice(0, 2, Buffer.concat(this.chunks.slice(0, 2)));
    }
    const [head] = this.chunks;
    if (!head || head.length < BLOCK_BYTES) return undefined;
    this.chunks[0] = head.subarray(BLOCK_BYTES);
    this.startSeconds += 0.01;
    return head.subarray(0, BLOCK_BYTES);
  }
}
