/*
 * A short trailer behind a video frame's encoded payload names the time in the source file that the frame shows.
 * Browsers send the zero-free form: a zero in it could complete a start code of the codec. The desktop's engine
 * sends an older, shorter one.
 */

const ZERO_FREE_BYTES = 16;
const DESKTOP_BYTES = 12;
export const MIN_TRAILER_BYTES = DESKTOP_BYTES;

const PTS_DIGITS = 6;
const FPS_DIGITS = 3;
const FPS_AT = PTS_DIGITS;
const SEQ_AT = FPS_AT + FPS_DIGITS;
const CHECK_AT = SEQ_AT + 1;
const MAGIC_AT = CHECK_AT + 2;
const MAGIC = [0x4b, 0x4c, 0x57, 0x51] as const;
const DESKTOP_MAGIC = [0x34, 0x12, 0xce, 0xfa] as const;

const MAX_PTS_MICROSECONDS = 2 ** 42 - 1;
const MAX_MILLI_FPS = 2 ** 21 - 1;

export interface PtsTrailer {
  /** Seconds. */
  pts: number;
  /** 0 when unknown. */
  fps: number;
  format: "zero-free" | "desktop";
  /** How much to cut off the frame. */
  bytes: number;
}

export interface StampedTime {
  pts: number;
  fps?: number;
  seq?: number;
}

/** The top bit keeps every digit from being zero. Shifts would cut numbers of more than 32 bits. */
function writeDigits(target: Uint8Array, offset: number, count: number, value: number): void {
  let rest = value;
  for (let index = count - 1; index >= 0; index--) {
    target[offset + index] = 0x80 | (rest % 128);
    rest = Math.floor(rest / 128);
  }
}

function readDigits(source: Uint8Array, offset: number, count: number): number {
  let value = 0;
  for (let index = 0; index < count; index++) value = value * 128 + ((source[offset + index] ?? 0) & 0x7f);
  return value;
}

function checkOf(bytes: Uint8Array, offset: number): number {
  let check = 4951;
  for (let index = 0; index < CHECK_AT; index++) {
    check = (check * 31 + ((bytes[offset + index] ?? 0) & 0x7f) + index) & 0x3fff;
  }
  return check;
}

function encodeFps(fps: number): number {
  const milliFps = Math.round(fps * 1000);
  return milliFps >= 1 && milliFps <= MAX_MILLI_FPS ? milliFps : 0;
}

/** Thousandths cannot hold rates such as 30000/1001 exactly; whole rates must not be taken for them. */
function decodeFps(milliFps: number): number {
  if (milliFps <= 0) return 0;
  const rate = milliFps / 1000;
  const family = (Math.round((milliFps * 1001) / 1_000_000) * 1000) / 1001;
  const isFamily =
    family > 0 && Math.abs(family - rate) < 0.0006 && Math.abs(rate - Math.round(rate)) > 0.0006;
  return isFamily ? family : rate;
}

export const normalizeFps = (fps: number): number => decodeFps(encodeFps(fps));

/** False, with nothing written, for a time that the trailer cannot hold. */
export function writePtsTrailer(
  buffer: Uint8Array,
  offset: number,
  { pts, fps = 0, seq = 0 }: StampedTime,
): boolean {
  const microseconds = Math.round(pts * 1_000_000);
  if (!(pts >= 0 && microseconds <= MAX_PTS_MICROSECONDS)) return false;
  writeDigits(buffer, offset, PTS_DIGITS, microseconds);
  writeDigits(buffer, offset + FPS_AT, FPS_DIGITS, encodeFps(fps));
  writeDigits(buffer, offset + SEQ_AT, 1, seq % 128);
  writeDigits(buffer, offset + CHECK_AT, 2, checkOf(buffer, offset));
  buffer.set(MAGIC, offset + MAGIC_AT);
  return true;
}

/** Null when the time does not fit: the frame then goes out as it is. */
export function appendPtsTrailer(payload: Uint8Array, time: StampedTime): Uint8Array<ArrayBuffer> | null {
  const frame = new Uint8Array(payload.length + ZERO_FREE_BYTES);
  if (!writePtsTrailer(frame, payload.length, time)) return null;
  frame.set(payload);
  return frame;
}

function endsWith(frame: Uint8Array, magic: readonly number[]): boolean {
  const start = frame.length - magic.length;
  for (let index = 0; index < magic.length; index++) if (frame[start + index] !== magic[index]) return false;
  return true;
}

function readZeroFree(frame: Uint8Array, out: PtsTrailer): boolean {
  const start = frame.length - ZERO_FREE_BYTES;
  for (let index = start; index < start + MAGIC_AT; index++) if (!((frame[index] ?? 0) & 0x80)) return false;
  if (readDigits(frame, start + CHECK_AT, 2) !== checkOf(frame, start)) return false;
  out.pts = readDigits(frame, start, PTS_DIGITS) / 1_000_000;
  out.fps = decodeFps(readDigits(frame, start + FPS_AT, FPS_DIGITS));
  out.format = "zero-free";
  out.bytes = ZERO_FREE_BYTES;
  return true;
}

/** Fills `out`, which callers use again for each frame. */
export function readPtsTrailer(frame: Uint8Array, out: PtsTrailer): boolean {
  if (frame.length >= ZERO_FREE_BYTES && endsWith(frame, MAGIC)) return readZeroFree(frame, out);
  if (frame.length < DESKTOP_BYTES || !endsWith(frame, DESKTOP_MAGIC)) return false;
  const start = frame.byteOffset + frame.length - DESKTOP_BYTES;
  out.pts = new DataView(frame.buffer, start, 8).getFloat64(0, true);
  out.fps = 0;
  out.format = "desktop";
  out.bytes = DESKTOP_BYTES;
  return true;
}
