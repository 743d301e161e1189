import type { SourceMediaDescriptor } from "../../stores/sourceMedia";
import { BitReader } from "./BitReader";
import { viewOf } from "./boxes";
import { MKV_MATRIX_NAMES, MKV_PRIMARIES_NAMES, MKV_TRANSFER_NAMES } from "./codecTables";
import { describeColour, plausibleFps, plausibleSampleRate, withoutUnknown } from "./describeSourceMedia";
import {
  EBML_IDS,
  type EbmlElement,
  isEbmlMagic,
  readEbmlFloat,
  readEbmlString,
  readEbmlUint,
  readEbmlVint,
  walkEbml,
} from "./ebml";
import { av1BitDepth } from "./sampleEntry";
import { type ByteSource, readRange } from "./sourceFile";

const MATROSKA_HEAD_BYTES = 1024 ** 2;
const MATROSKA_CLUSTER_BYTES = 4 * 1024 ** 2;
const MIN_BLOCK_TIMES = 12;
const MAX_BLOCK_TIMES = 120;
const DEFAULT_TIMESTAMP_SCALE_NS = 1_000_000;
const FPS_CANDIDATES = [23.976, 24, 25, 29.97, 30, 47.952, 48, 50, 59.94, 60, 100, 119.88, 120];
const TRACK_TYPE = { video: 1, audio: 2 };

const MKV_VIDEO_CODECS = new Map([
  ["V_VP8", "vp8"],
  ["V_VP9", "vp9"],
  ["V_AV1", "av1"],
]);
const MKV_AUDIO_CODECS = new Map([
  ["A_OPUS", "opus"],
  ["A_VORBIS", "vorbis"],
]);
const MKV_COLOUR_NAMES = {
  primaries: MKV_PRIMARIES_NAMES,
  transfer: MKV_TRANSFER_NAMES,
  matrix: MKV_MATRIX_NAMES,
};
const VP9_PROFILE_LABELS = ["Profile 0", "Profile 1", "Profile 2", "Profile 3"];
const AV1_PROFILE_LABELS = ["Main", "High", "Professional"];

const UINT_FIELDS = {
  [EBML_IDS.TrackNumber]: "number",
  [EBML_IDS.TrackType]: "type",
  [EBML_IDS.DefaultDuration]: "defaultDurationNs",
  [EBML_IDS.PixelWidth]: "width",
  [EBML_IDS.PixelHeight]: "height",
  [EBML_IDS.AlphaMode]: "alphaMode",
  [EBML_IDS.BitsPerChannel]: "bitsPerChannel",
  [EBML_IDS.TransferCharacteristics]: "transfer",
  [EBML_IDS.Primaries]: "primaries",
  [EBML_IDS.MatrixCoefficients]: "matrix",
  [EBML_IDS.Range]: "range",
  [EBML_IDS.Channels]: "channels",
} as const;

interface MatroskaTrack extends Partial<Record<(typeof UINT_FIELDS)[keyof typeof UINT_FIELDS], number>> {
  codecId?: string;
  codecPrivate?: Uint8Array;
  sampleRate?: number;
}

interface MatroskaHead {
  docType?: string;
  /** Nanoseconds per tick. */
  timestampScale: number;
  tracks: MatroskaTrack[];
  /** File offset of the first cluster. */
  clusterAt?: number;
}

interface VideoBlocks {
  /** In ticks. */
  times: number[];
  firstFrame?: Uint8Array;
}

interface ProfileAndDepth {
  profile?: number;
  bitDepth?: number;
}

export interface MatroskaProbe extends SourceMediaDescriptor {
  hasAudioTrack: boolean;
  /** Matroska can't name the channels of PCM. */
  hasPcm?: boolean;
  /** Kept beside the frames, where MP4 has no place for it. */
  hasAlpha?: boolean;
}

/** Describes a WebM or Matroska file from at most two reads. Returns null for any other or unreadable file. */
export async function probeMatroskaFile(file: ByteSource): Promise<MatroskaProbe | null> {
  try {
    const headBytes = await readRange(file, 0, MATROSKA_HEAD_BYTES);
    const { clusterAt, tracks = [] } = parseMatroskaHead(headBytes) ?? {};
    const video = tracks.find((track) => track.type === TRACK_TYPE.video);
    if (!video || clusterAt === undefined || !needsBlocks(video)) return describeMatroska(headBytes);
    return describeMatroska(headBytes, await readRange(file, clusterAt, clusterAt + MATROSKA_CLUSTER_BYTES));
  } catch {
    return null;
  }
}

/** Returns undefined for a file that is not WebM or Matroska. */
export async function countMatroskaAudio(file: ByteSource): Promise<number | undefined> {
  if (!isEbmlMagic(await readRange(file, 0, 4))) return undefined;
  const head = parseMatroskaHead(await readRange(file, 0, MATROSKA_HEAD_BYTES));
  return head?.tracks.filter(({ type }) => type === TRACK_TYPE.audio).length;
}

/** Lays what the original file said over the description of the MP4 that it was rewrapped into. */
export function mergeMatroskaMedia(
  rewrapped: SourceMediaDescriptor,
  probe: MatroskaProbe | null,
): SourceMediaDescriptor {
  if (!probe) return { ...rewrapped, sourceContainer: "matroska" };
  const { hasAudioTrack: _, hasPcm: _hasPcm, hasAlpha: _hasAlpha, ...original } = probe;
  return { ...rewrapped, ...original };
}

export function parseMatroskaHead(bytes: Uint8Array): MatroskaHead | null {
  if (!isEbmlMagic(bytes)) return null;
  const head: MatroskaHead = { timestampScale: DEFAULT_TIMESTAMP_SCALE_NS, tracks: [] };
  let trackEnd = 0;
  for (const element of walkEbml(bytes)) {
    const { id, start, data, end } = element;
    if (id === EBML_IDS.Cluster) return { ...head, clusterAt: start };
    if (id === EBML_IDS.DocType) head.docType = readEbmlString(data);
    if (id === EBML_IDS.TimestampScale)
      head.timestampScale = readEbmlUint(data) || DEFAULT_TIMESTAMP_SCALE_NS;
    if (id === EBML_IDS.TrackEntry) {
      head.tracks.push({});
      trackEnd = end;
    }
    const track = head.tracks.at(-1);
    if (track && start < trackEnd) Object.assign(track, readTrackField(element));
  }
  return head;
}

function readTrackField({ id, data }: EbmlElement): MatroskaTrack {
  if (id === EBML_IDS.CodecID) return { codecId: readEbmlString(data) };
  if (id === EBML_IDS.CodecPrivate) return { codecPrivate: data };
  if (id === EBML_IDS.SamplingFrequency) return { sampleRate: readEbmlFloat(data) };
  return id in UINT_FIELDS ? { [UINT_FIELDS[id as keyof typeof UINT_FIELDS]]: readEbmlUint(data) } : {};
}

/** Whether the track header leaves the frame rate or VP9's bit depth open. */
function needsBlocks({ defaultDurationNs, codecId, bitsPerChannel, codecPrivate }: MatroskaTrack): boolean {
  if (!defaultDurationNs) return true;
  return codecId === "V_VP9" && !bitsPerChannel && !parseVp9CodecPrivate(codecPrivate).bitDepth;
}

function collectBlockTimes(clusters: Uint8Array, video: MatroskaTrack): VideoBlocks {
  const blocks: VideoBlocks = { times: [] };
  let clusterTime = 0;
  for (const { id, data } of walkEbml(clusters)) {
    if (id === EBML_IDS.Timestamp) clusterTime = readEbmlUint(data);
    if (id !== EBML_IDS.SimpleBlock && id !== EBML_IDS.Block) continue;
    const trackNumber = readEbmlVint(data, 0);
    if (!trackNumber || trackNumber.value !== video.number || data.length < trackNumber.length + 3) continue;
    const block = data.subarray(trackNumber.length);
    const isLaced = (viewOf(block).getUint8(2) & 0x06) !== 0;
    if (!isLaced) blocks.firstFrame ??= block.subarray(3);
    if (blocks.times.push(clusterTime + viewOf(block).getInt16(0)) >= MAX_BLOCK_TIMES) break;
  }
  return blocks;
}

/** `clusters` are only needed where the head leaves something open. */
export function describeMatroska(headBytes: Uint8Array, clusters?: Uint8Array): MatroskaProbe | null {
  const head = parseMatroskaHead(headBytes);
  if (!head) return null;
  const { docType, tracks, timestampScale } = head;
  const video = tracks.find((track) => track.type === TRACK_TYPE.video) ?? {};
  const blocks = clusters ? collectBlockTimes(clusters, video) : { times: [] };
  const audio = tracks.find((track) => track.type === TRACK_TYPE.audio);
  const codec = MKV_VIDEO_CODECS.get(video.codecId ?? "");
  const { profile, bitDepth } = describeCodec(codec, video.codecPrivate, blocks.firstFrame);
  return withoutUnknown({
    sourceContainer: docType === "webm" ? "webm" : "matroska",
    sourceVideoCodec: codec,
    sourceVideoProfile: profile,
    ...(video.width && video.height ? { sourceWidth: video.width, sourceHeight: video.height } : {}),
    sourceFps: video.defaultDurationNs
      ? fpsFromDefaultDuration(video.defaultDurationNs)
      : fpsFromBlockTimes(blocks.times, timestampScale),
    sourceBitDepth: video.bitsPerChannel || bitDepth,
    ...describeColour({ ...video, fullRange: [undefined, false, true][video.range ?? 0] }, MKV_COLOUR_NAMES),
    sourceAudioCodec: MKV_AUDIO_CODECS.get(audio?.codecId ?? ""),
    sourceAudioChannels: audio?.channels,
    sourceAudioSampleRate: plausibleSampleRate(audio?.sampleRate),
    hasAudioTrack: audio !== undefined,
    hasPcm: audio?.codecId?.startsWith("A_PCM") || undefined,
    hasAlpha: Boolean(video.alphaMode) || undefined,
  });
}

function describeCodec(codec?: string, codecPrivate?: Uint8Array, firstFrame?: Uint8Array) {
  if (codec === "vp9") {
    const { profile = -1, bitDepth } = {
      ...parseVp9FrameHeader(firstFrame),
      ...parseVp9CodecPrivate(codecPrivate),
    };
    return { profile: VP9_PROFILE_LABELS[profile], bitDepth };
  }
  if (codec === "av1") {
    const { profile = -1, bitDepth } = parseAv1CodecPrivate(codecPrivate);
    return { profile: AV1_PROFILE_LABELS[profile], bitDepth };
  }
  return { profile: undefined, bitDepth: codec === "vp8" ? 8 : undefined };
}

function fpsFromDefaultDuration(durationNs: number): number | undefined {
  const fps = 1e9 / durationNs;
  return plausibleFps(
    [Math.round(fps), ...FPS_CANDIDATES].find((rate) => Math.abs(rate - fps) <= 0.01) ?? fps,
  );
}

/** Block times are rounded to ticks, so the rate is the one common rate whose rounded times match. */
function fpsFromBlockTimes(blockTimes: number[], timestampScale: number): number | undefined {
  if (blockTimes.length < MIN_BLOCK_TIMES || new Set(blockTimes).size < blockTimes.length) return undefined;
  const times = blockTimes.toSorted((a, b) => a - b);
  const [first = 0] = times;
  for (const tolerance of [0, 1]) {
    const matching = FPS_CANDIDATES.filter((fps) =>
      times.every(
        (time, i) => Math.abs(time - first - Math.round((i * 1e9) / (fps * timestampScale))) <= tolerance,
      ),
    );
    if (matching.length === 1) return matching[0];
  }
  return undefined;
}

/** A list of features, each an id, a length and a value. */
function parseVp9CodecPrivate(bytes: Uint8Array = new Uint8Array()): ProfileAndDepth {
  const features: ProfileAndDepth = {};
  for (let at = 0; at + 2 < bytes.length; ) {
    const [id, length = 0, value] = bytes.subarray(at, at + 3);
    if (id === 1 && length === 1) features.profile = value;
    if (id === 3 && length === 1) features.bitDepth = value;
    at += 2 + length;
  }
  return features;
}

/** Only a key frame's header states the bit depth. */
function parseVp9FrameHeader(frame?: Uint8Array): ProfileAndDepth {
  if (!frame || frame.length < 4) return {};
  const bits = new BitReader(Uint8Array.of(...frame.subarray(0, 5), 0));
  if (bits.readBits(2) !== 2) return {};
  const profile = bits.readBits(1) + 2 * bits.readBits(1);
  if (profile === 3) bits.skip(1);
  if (bits.readFlag() || bits.readFlag()) return { profile }; // show_existing_frame, frame_type
  bits.skip(2);
  if (bits.readBits(24) !== 0x498342) return { profile }; // sync code
  if (profile < 2) return { profile, bitDepth: 8 };
  return { profile, bitDepth: bits.readFlag() ? 12 : 10 };
}

function parseAv1CodecPrivate(bytes: Uint8Array = new Uint8Array()): ProfileAndDepth {
  const [version = 0, profile = 0, flags = 0] = bytes;
  return bytes.length >= 4 && (version & 0x7f) === 1
    ? { profile: profile >> 5, bitDepth: av1BitDepth(flags) }
    : {};
}
