export const AAC_FRAME_SAMPLES = 1024;
const ADTS_HEADER_SIZE = 7;

/** Of the first frame. The header has an index into 96, 88.2 and 64 kHz, their halves, and so on. */
export function adtsSampleRate(bytes: Uint8Array): number {
  const index = ((bytes[2] ?? 0) >> 2) & 15;
  return ([96_000, 88_200, 64_000][index % 3] ?? 0) / 2 ** Math.floor(index / 3);
}

/** The offset of every whole frame, and last the offset where the frames end. */
export function adtsFrameOffsets(bytes: Uint8Array): number[] {
  const offsets = [0];
  for (let at = 0; at + ADTS_HEADER_SIZE <= bytes.length; ) {
    const byte = (index: number) => bytes[at + index] ?? 0;
    const hasSyncword = byte(0) === 0xff && byte(1) >= 0xf0;
    const length = ((byte(3) & 3) << 11) | (byte(4) << 3) | (byte(5) >> 5);
    if (!hasSyncword || length < ADTS_HEADER_SIZE || at + length > bytes.length) break;
    at += length;
    offsets.push(at);
  }
  return offsets;
}

/** Frames [first, end), as far as they exist. `offsets` come from `adtsFrameOffsets`. */
export function sliceAdtsRange(
  bytes: Uint8Array,
  offsets: readonly number[],
  first: number,
  end: number,
): Uint8Array {
  const offsetOf = (frame: number) => offsets[Math.min(Math.max(0, frame), offsets.length - 1)];
  return bytes.subarray(offsetOf(first), offsetOf(end));
}

/** Takes `count` frames from `first` on, or all the rest when `count` is null. */
export function sliceAdtsFrames(bytes: Uint8Array, first: number, count: number | null) {
  const data = sliceAdtsRange(
    bytes,
    adtsFrameOffsets(bytes),
    first,
    count === null ? Infinity : first + count,
  );
  return { data, frames: adtsFrameOffsets(data).length - 1 };
}
