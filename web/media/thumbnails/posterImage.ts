import { bytesToDataUrl, type FrameSize, type JpegImage } from "./jpeg";

export const THUMBNAIL_MAX_WIDTH = 320;

export interface Poster extends FrameSize {
  dataUrl: string;
}

/** A quarter into the file, past the black or the slate that many start with. */
export function thumbnailSeekTime(
  durationSec: number,
  { seekSeconds }: { seekSeconds?: number } = {},
): number {
  return Math.max(0.1, seekSeconds ?? (durationSec > 0 ? durationSec / 4 : 1));
}

export async function toPoster({ blob, width, height }: JpegImage): Promise<Poster> {
  return { dataUrl: bytesToDataUrl(new Uint8Array(await blob.arrayBuffer()), "image/jpeg"), width, height };
}
