/*
 * Makes a numbered picture and 10 ms of tone on each request, with no process behind it, so `rest`
 * has nothing to release.
 */
import type { MediaSource } from "./mediaSource";
import { fitSize, type Picture, type Size } from "./picture";
import { BLOCK_FRAMES } from "./sampleQueue";
import { drawTestPicture } from "./testPicture";

export const TEST_SIZE: Size = { width: 1280, height: 720 };
const TONE_HZ = 400;
const TONE_LEVEL = 1_500;

/** Numbered frames and a soft tone, where there is nothing to capture. */
export class TestSource implements MediaSource {
  private number = 0;
  private phase = 0;

  picture(limit: Size): Picture {
    // The picture has 16 cells for the number, so 65535 is followed by 0.
    this.number = (this.number + 1) % 0x10000;
    return drawTestPicture(fitSize(TEST_SIZE, limit), this.number);
  }

  samples(): Int16Array {
    const block = new Int16Array(BLOCK_FRAMES * 2);
    for (let i = 0; i < BLOCK_FRAMES; i++) {
      // The phase carries on from block to block; restarting it could click.
      const value = Math.sin((2 * Math.PI * TONE_HZ * this.phase++) / 48_000) * TONE_LEVEL;
      block[2 * i] = value;
      block[2 * i + 1] = value;
    }
    // One second holds 400 whole waves, so wrapping here leaves no jump.
    this.phase %= 48_000;
    return block;
  }

  rest(): void {}
}
