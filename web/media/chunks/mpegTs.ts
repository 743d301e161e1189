import { viewOf } from "../container/boxes";
import type { Bytes } from "../container/sourceFile";
import { AAC_FRAME_SAMPLES, adtsFrameOffsets, adtsSampleRate } from "./adts";
import { concatBytes } from "./rewriteMoov";

const PACKET_SIZE = 188;
const SYNC_BYTE = 0x47;
export const TICKS_PER_SECOND = 90_000;
const TIMESTAMP_RANGE = 2 ** 33;
/** From the start of a PES. */
const PTS_OFFSET = 9;

/** Where a packet keeps its timestamps. A field that would cross the packet's end is absent. */
interface PacketTimestamps {
  start: number;
  /** Of the packet's stream. */
  pid: number;
  pcrAt?: number;
  /** Present when the packet starts a PES. */
  streamId?: number;
  ptsAt?: number;
  dtsAt?: number;
}

/** Returns a copy with every PCR, PTS and DTS moved, or the input itself when neither shift is positive. */
export function shiftTsTimestamps(bytes: Bytes, videoShiftSec: number, audioShiftSec = videoShiftSec): Bytes {
  const videoTicks = Math.round(videoShiftSec * TICKS_PER_SECOND);
  const audioTicks = Math.round(audioShiftSec * TICKS_PER_SECOND);
  if (videoTicks <= 0 && audioTicks <= 0) return bytes;

  const shifted = new Uint8Array(bytes);
  const view = viewOf(shifted);
  for (const { pcrAt, streamId, ptsAt, dtsAt } of packetTimestamps(view)) {
    if (pcrAt !== undefined) shiftPcr(view, pcrAt, videoTicks);
    const ticks = isAudioStream(streamId) ? audioTicks : videoTicks;
    if (ptsAt !== undefined) shiftTimestamp(view, ptsAt, ticks);
    if (dtsAt !== undefined) shiftTimestamp(view, dtsAt, ticks);
  }
  return shifted;
}

/** In 90 kHz ticks; undefined for a segment without a video frame. */
export function firstVideoPts(bytes: Uint8Array): number | undefined {
  const view = viewOf(bytes);
  for (const { streamId, ptsAt } of packetTimestamps(view)) {
    if (isVideoStream(streamId) && ptsAt !== undefined) return readTimestamp(view, ptsAt);
  }
  return undefined;
}

/** When the segment's first frame is shown. With open GOPs, that is not the one stored first. */
export const earliestVideoPts = (bytes: Uint8Array) => outermostVideoPts(bytes, Math.min);
export const latestVideoPts = (bytes: Uint8Array) => outermostVideoPts(bytes, Math.max);

function outermostVideoPts(bytes: Uint8Array, choose: typeof Math.min): number | undefined {
  const view = viewOf(bytes);
  let outermost: number | undefined;
  for (const { streamId, ptsAt } of packetTimestamps(view)) {
    if (!isVideoStream(streamId) || ptsAt === undefined) continue;
    const pts = readTimestamp(view, ptsAt);
    outermost = choose(outermost ?? pts, pts);
  }
  return outermost;
}

/**
 * Splits off the audio that is heard before the segment's first frame. Muxers store it behind the keyframe, which
 * comes early where B-frames follow it.
 */
export function splitLeadingAudio(bytes: Bytes): { leading: Bytes; rest: Bytes } {
  const view = viewOf(bytes);
  const firstFramePts = earliestVideoPts(bytes) ?? 0;
  const [leading, rest]: [Uint8Array[], Uint8Array[]] = [[], []];
  let leadingPid: number | undefined;
  for (const { start, pid, streamId, ptsAt } of packetTimestamps(view)) {
    const packet = bytes.subarray(start, start + PACKET_SIZE);
    if (isAudioStream(streamId) && ptsAt !== undefined) {
      const leadTicks = firstFramePts - readTimestamp(view, ptsAt);
      const halves = leadTicks > 0 ? splitPackedFrames(packet, ptsAt - start, leadTicks) : undefined;
      leadingPid = leadTicks > 0 && !halves ? pid : undefined;
      if (halves) {
        leading.push(halves[0]);
        rest.push(halves[1]);
        continue;
      }
    }
    (pid === leadingPid ? leading : rest).push(packet);
  }
  return { leading: concatBytes(leading), rest: concatBytes(rest) };
}

/**
 * Splits the frames of a packet where `ticks` of them have played. Silent ones are so small that muxers put several
 * into one packet. Undefined when all of them start before.
 */
function splitPackedFrames(packet: Bytes, ptsAt: number, ticks: number): [Bytes, Bytes] | undefined {
  const framesAt = ptsAt + (packet[ptsAt - 1] ?? 0);
  const frames = packet.subarray(framesAt);
  const offsets = adtsFrameOffsets(frames);
  const frameTicks = (AAC_FRAME_SAMPLES * TICKS_PER_SECOND) / adtsSampleRate(frames);
  const count = Math.ceil(ticks / frameTicks);
  const splitAt = offsets[count];
  if (splitAt === undefined || splitAt === frames.length || offsets.at(-1) !== frames.length)
    return undefined;

  const packetWith = (kept: Bytes, delayTicks: number) => {
    const pes = concatBytes([packet.subarray(ptsAt - PTS_OFFSET, framesAt), kept]);
    const pesAt = PACKET_SIZE - pes.length;
    const result = new Uint8Array(PACKET_SIZE).fill(0xff);
    result.set(packet.subarray(0, 4));
    // An adaptation field without any content fills the packet up.
    result.set([(packet[3] ?? 0) | 0x20, pesAt - 5, 0], 3);
    result.set(pes, pesAt);
    const view = viewOf(result);
    view.setUint16(pesAt + 4, pes.length - 6);
    shiftTimestamp(view, pesAt + PTS_OFFSET, delayTicks);
    return result;
  };
  return [
    packetWith(frames.subarray(0, splitAt), 0),
    packetWith(frames.subarray(splitAt), Math.round(count * frameTicks)),
  ];
}

const isAudioStream = (id = 0) => id >= 0xc0 && id <= 0xdf;
const isVideoStream = (id = 0) => id >= 0xe0 && id <= 0xef;
const wrap = (ticks: number) => ((ticks % TIMESTAMP_RANGE) + TIMESTAMP_RANGE) % TIMESTAMP_RANGE;

function* packetTimestamps(view: DataView): Generator<PacketTimestamps> {
  for (let start = 0, end = PACKET_SIZE; end <= view.byteLength; start = end, end += PACKET_SIZE) {
    if (view.getUint8(start) !== SYNC_BYTE) continue;
    const control = view.getUint8(start + 3);
    const adaptationSize = control & 0x20 ? 1 + view.getUint8(start + 4) : 0;
    const packet: PacketTimestamps = { start, pid: view.getUint16(start + 1) & 0x1fff };
    if (adaptationSize > 7 && view.getUint8(start + 5) & 0x10) packet.pcrAt = start + 6;

    const pes = start + 4 + adaptationSize;
    const startsPayload = control & 0x10 && view.getUint8(start + 1) & 0x40;
    if (startsPayload && pes + 9 <= end && view.getUint32(pes) >>> 8 === 1) {
      const ptsDtsFlags = view.getUint8(pes + 7) >> 6;
      packet.streamId = view.getUint8(pes + 3);
      if (ptsDtsFlags !== 0 && pes + 14 <= end) packet.ptsAt = pes + PTS_OFFSET;
      if (ptsDtsFlags === 3 && pes + 19 <= end) packet.dtsAt = pes + 14;
    }
    yield packet;
  }
}

/** A 4-bit prefix, then 3, 15 and 15 bits, each group followed by a marker bit. */
function readTimestamp(view: DataView, at: number): number {
  const high = (view.getUint8(at) >> 1) & 7;
  return high * 2 ** 30 + (view.getUint16(at + 1) >> 1) * 2 ** 15 + (view.getUint16(at + 3) >> 1);
}

function shiftTimestamp(view: DataView, at: number, ticks: number): void {
  const time = wrap(readTimestamp(view, at) + ticks);
  view.setUint8(at, (view.getUint8(at) & 0xf0) | (Math.floor(time / 2 ** 30) << 1) | 1);
  view.setUint16(at + 1, ((Math.floor(time / 2 ** 15) % 2 ** 15) << 1) | 1);
  view.setUint16(at + 3, ((time % 2 ** 15) << 1) | 1);
}

/** The 33-bit base fills four bytes and the top bit of the fifth. */
function shiftPcr(view: DataView, at: number, ticks: number): void {
  const last = view.getUint8(at + 4);
  const base = wrap(view.getUint32(at) * 2 + (last >> 7) + ticks);
  view.setUint32(at, Math.floor(base / 2));
  view.setUint8(at + 4, ((base % 2) << 7) | (last & 0x7f));
}
