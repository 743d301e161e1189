import { frameGridRate } from "../../../media/chunks/frameRates";
import { fourccAt, viewOf } from "../../../media/container/boxes";
import {
  compositionTimes,
  decodeTimes,
  type MovTrack,
  totalSamples,
} from "../../../media/container/sampleTable";

const HIGH_DEPTH_AVC_PROFILES = [110, 122, 244];
const SEEK_TOLERANCE_SECONDS = 0.0001;

/** Times are in seconds on the scale of a media element that plays the file. */
export interface VideoSample {
  offset: number;
  size: number;
  /** When it is decoded. */
  dts: number;
  pts: number;
  duration: number;
  key: boolean;
}

export interface VideoSampleTable {
  /** In decode order. */
  samples: VideoSample[];
  ptsAscending: number[];
  codec: string;
  /** The body of the avcC or hvcC box. */
  description: Uint8Array;
  width: number;
  height: number;
  bitDepth: number;
}

/** Returns null for a track that can't be decoded sample by sample. */
export function buildVideoSampleTable(track: MovTrack | null, moov: Uint8Array): VideoSampleTable | null {
  if (!track?.timescale || !track.width || !track.height) return null;
  const { codecFourCC: fourcc, timescale, stsz, sampleOffsets, width, height } = track;
  const { editMediaTime = 0, editDelaySec = 0 } = track;
  const isAvc = fourcc === "avc1" || fourcc === "avc3";
  if (!isAvc && fourcc !== "hvc1" && fourcc !== "hev1") return null;
  const description = findBoxBody(moov, isAvc ? "avcC" : "hvcC");
  const codec = description && (isAvc ? avcCodecString : hevcCodecString)(description, fourcc);
  if (!codec || sampleOffsets.length !== stsz.length || totalSamples(track.stts) < stsz.length) return null;

  // In whole frames: a pause finds its frame by number, counted from time 0 on.
  const fps = frameGridRate(track);
  const delaySec = Math.round(editDelaySec * fps) / fps;
  const keys = new Set(track.keyframeSamples);
  const decoded = decodeTimes(track);
  const samples = Array.from(compositionTimes(track), (ticks, index) => ({
    offset: sampleOffsets[index] ?? 0,
    size: stsz[index] ?? 0,
    dts: ((decoded[index] ?? 0) - editMediaTime) / timescale,
    // The first frame shows during the delay, too, and what the edit list hides stays before it.
    pts: (ticks - editMediaTime) / timescale + (ticks > editMediaTime ? delaySec : 0),
    duration: ((decoded[index + 1] ?? 0) - (decoded[index] ?? 0)) / timescale,
    key: keys.size === 0 || keys.has(index),
  }));
  if (!samples[0]?.key) return null;
  const ptsAscending = samples.map(({ pts }) => pts).sort((a, b) => a - b);
  const bitDepth = sampleEntryBitDepth(fourcc, description);
  return { samples, ptsAscending, codec, description, width, height, bitDepth };
}

/** The frame that shows at `mediaTime`, and the sample from which to decode in order to reach it. */
export function planSeek(
  { samples, ptsAscending }: Pick<VideoSampleTable, "samples" | "ptsAscending">,
  mediaTime: number,
): { decodeFrom: number; framePts: number } | null {
  const framePts =
    ptsAscending.findLast((pts) => pts <= mediaTime + SEEK_TOLERANCE_SECONDS) ?? ptsAscending[0];
  if (framePts === undefined) return null;
  const target = samples.findIndex(({ pts }) => pts === framePts);
  // In an open GOP, frames that show before their key frame refer to the group before it.
  const keyFrame = samples.findLastIndex(({ key, pts }, index) => key && index <= target && pts <= framePts);
  return { decodeFrom: Math.max(0, keyFrame), framePts };
}

function findBoxBody(bytes: Uint8Array, type: string): Uint8Array | null {
  const first = type.charCodeAt(0);
  for (let at = bytes.indexOf(first, 4); at >= 0; at = bytes.indexOf(first, at + 1)) {
    if (fourccAt(bytes, at) !== type) continue;
    const size = viewOf(bytes).getUint32(at - 4);
    if (size >= 12 && at - 4 + size <= bytes.length) return bytes.slice(at + 4, at - 4 + size);
  }
  return null;
}

export function avcCodecString(config: Uint8Array, fourcc: string): string | null {
  if (config.length < 4) return null;
  return `${fourcc}.${(viewOf(config).getUint32(0) & 0xff_ffff).toString(16).padStart(6, "0")}`;
}

/** The form of ISO/IEC 14496-15, annex E. */
export function hevcCodecString(config: Uint8Array, fourcc: string): string | null {
  if (config.length < 13) return null;
  const view = viewOf(config);
  const hex = (value: number) => value.toString(16).toUpperCase();
  const general = view.getUint8(1);
  const profile = `${["", "A", "B", "C"][general >> 6]}${general & 0x1f}`;
  const reversedFlags = [...view.getUint32(2).toString(2).padStart(32, "0")].reverse().join("");
  const level = `${general & 0x20 ? "H" : "L"}${view.getUint8(12)}`;
  const constraints = [...config.subarray(6, 12)];
  while (constraints.at(-1) === 0) constraints.pop();
  return [fourcc, profile, hex(Number.parseInt(reversedFlags, 2)), level, ...constraints.map(hex)].join(".");
}

function sampleEntryBitDepth(fourcc: string, config: Uint8Array): number {
  if (fourcc.startsWith("avc")) return HIGH_DEPTH_AVC_PROFILES.includes(config[1] ?? 0) ? 10 : 8;
  return ((config[17] ?? 0) & 7) + 8;
}
