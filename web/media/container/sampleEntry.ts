import { BitReader } from "./BitReader";
import { type BoxEntry, fourccAt, listBoxes, viewOf } from "./boxes";
import { type DolbyVisionConfig, isPcmFourcc } from "./fourcc";
import {
  type ColourDescription,
  findHevcSps,
  type H264VuiTiming,
  parseH264SpsTiming,
  parseHevcSpsColour,
} from "./parameterSets";

const VISUAL_ENTRY_SIZE = 86;
/** 24 bits of colour, and an alpha channel. */
const DEPTH_WITH_ALPHA = 32;
/** By the entry's version; 1 and 2 are QuickTime's. */
const SOUND_ENTRY_SIZES = [36, 52, 72];

/** Values of QuickTime's layout tag; the last ones in its upper half. */
const CHANNEL_LAYOUT = { descriptions: 0, bitmap: 0x10000, unlabelled: [147, 0xffff] };
const LAST_SPEAKER_LABEL = 18;

const ES_DESCRIPTOR = 3;
const DECODER_CONFIG_DESCRIPTOR = 4;
const DECODER_SPECIFIC_INFO = 5;
const HE_AAC_V2 = 29;
/** Configuration 0 leaves the layout to the stream. */
const CHANNELS_BY_CONFIGURATION = [undefined, 1, 2, 3, 4, 5, 6, 8];

/** What a track's first sample entry says about its codec. */
export interface CodecDetails {
  /** "" when the track has no sample entry. */
  codecFourCC: string;

  width?: number;
  height?: number;
  videoBitDepth?: number;
  hasAlpha?: boolean;
  videoProfileIdc?: number;
  videoConstraintFlags?: number;
  chromaFormatIdc?: number;
  colour?: ColourDescription;
  dolbyVision?: DolbyVisionConfig;
  /** From the SPS itself, where `videoProfileIdc` is the container's copy. */
  h264ProfileIdc?: number;
  h264VuiTiming?: H264VuiTiming;
  /** The body of the avcC box. */
  avcConfig?: Uint8Array;

  channelCount: number;
  /** Nothing says which speakers they are for. */
  hasUnlabelledChannels?: boolean;
  sampleRate?: number;
  bitsPerSample?: number;
  /** The MPEG-4 object type indication. */
  audioObjectType?: number;
  aacObjectType?: number;
  /** Where the AudioSpecificConfig lies in the moov. */
  aacConfig?: { offset: number; length: number };
  /** "Channel configuration 0", as FFmpeg writes it for 5.1(side). Chromium plays no segment with such sound. */
  isAacLayoutInStream?: boolean;
}

export interface EsdsInfo extends Pick<CodecDetails, "aacObjectType" | "aacConfig" | "isAacLayoutInStream"> {
  objectType: number;
  /** The real count. Many MP4 writers put 2 into the sample entry, whatever the stream has. */
  channelCount?: number;
}

export function parseSampleEntry(
  moov: Uint8Array,
  stsd: BoxEntry | undefined,
  handlerType: string,
): CodecDetails {
  const view = viewOf(moov);
  if (!stsd || stsd.end - stsd.body < 16 || view.getUint32(stsd.body + 4) === 0) {
    return { codecFourCC: "", channelCount: 0 };
  }
  const start = stsd.body + 8;
  const size = view.getUint32(start);
  const end = size >= 8 ? Math.min(start + size, stsd.end) : stsd.end;
  const entry = { type: fourccAt(moov, start + 4), start, body: start + 8, end };
  return {
    codecFourCC: entry.type,
    channelCount: 0,
    ...(handlerType === "vide" && parseVisualEntry(moov, entry)),
    ...(handlerType === "soun" && parseSoundEntry(moov, entry)),
  };
}

function parseVisualEntry(moov: Uint8Array, { start, end }: BoxEntry): Partial<CodecDetails> {
  if (start + 36 > end) return {};
  const width = viewOf(moov).getUint16(start + 32);
  const height = viewOf(moov).getUint16(start + 34);
  const details: Partial<CodecDetails> = width > 0 && height > 0 ? { width, height } : {};
  if (start + VISUAL_ENTRY_SIZE <= end && viewOf(moov).getUint16(start + 82) === DEPTH_WITH_ALPHA)
    details.hasAlpha = true;
  let colrColour: ColourDescription | undefined;
  for (const box of listBoxes(moov, start + VISUAL_ENTRY_SIZE, end)) {
    const body = moov.subarray(box.body, box.end);
    if (box.type === "colr") colrColour ??= parseColr(body);
    else Object.assign(details, parseConfigurationBox(box.type, body));
  }
  return colrColour ? { ...details, colour: colrColour } : details;
}

function parseConfigurationBox(type: string, body: Uint8Array): Partial<CodecDetails> {
  const byte = (at: number) => body[at] ?? 0;
  if (type === "avcC" && body.length >= 8) {
    const spsEnd = 8 + viewOf(body).getUint16(6);
    const sps = (byte(5) & 31) >= 1 && spsEnd <= body.length ? body.subarray(8, spsEnd) : undefined;
    const vui = (sps && parseH264SpsTiming(sps)) ?? undefined;
    return {
      videoProfileIdc: byte(1),
      videoConstraintFlags: byte(2),
      h264ProfileIdc: sps?.[1],
      h264VuiTiming: vui,
      avcConfig: body.slice(),
      colour: vui?.colour,
    };
  }
  if (type === "hvcC" && body.length >= 18) {
    const sps = findHevcSps(body);
    return {
      videoProfileIdc: byte(1) & 31,
      chromaFormatIdc: byte(16) & 3,
      videoBitDepth: (byte(17) & 7) + 8,
      colour: (sps && parseHevcSpsColour(sps)) ?? undefined,
    };
  }
  if ((type === "dvcC" || type === "dvvC") && body.length >= 4) {
    const level = ((byte(2) & 1) << 5) | (byte(3) >> 3);
    return { dolbyVision: { profile: byte(2) >> 1, level, blCompatibilityId: byte(4) >> 4 } };
  }
  return type === "av1C" && body.length >= 4 ? { videoBitDepth: av1BitDepth(byte(2)) } : {};
}

/** Takes the third byte of an AV1 codec configuration record. */
export function av1BitDepth(flags: number): number {
  if ((flags & 0x40) === 0) return 8;
  return flags & 0x20 ? 12 : 10;
}

/** Returns undefined for an ICC profile. */
function parseColr(body: Uint8Array): ColourDescription | undefined {
  const colourType = fourccAt(body, 0);
  if (body.length < 10 || (colourType !== "nclx" && colourType !== "nclc")) return undefined;
  const view = viewOf(body);
  return {
    primaries: view.getUint16(4),
    transfer: view.getUint16(6),
    matrix: view.getUint16(8),
    ...(colourType === "nclx" && body.length > 10 && { fullRange: view.getUint8(10) >= 0x80 }),
  };
}

function parseSoundEntry(moov: Uint8Array, { type, start, end }: BoxEntry): Partial<CodecDetails> {
  if (start + 36 > end) return {};
  const view = viewOf(moov);
  const version = view.getUint16(start + 16);
  let channelCount = view.getUint16(start + 24);
  let bitsPerSample = view.getUint16(start + 26);
  let sampleRate = view.getUint16(start + 32);
  if (version === 1 && start + 48 <= end) {
    const bytesPerFrame = view.getUint32(start + 44);
    if (bytesPerFrame > 0 && channelCount > 0) bitsPerSample = (bytesPerFrame / channelCount) * 8;
  }
  if (version === 2 && start + 60 <= end) {
    sampleRate = Math.round(view.getFloat64(start + 40));
    channelCount = view.getUint32(start + 48);
    bitsPerSample = view.getUint32(start + 56) || bitsPerSample;
  }
  // Their entries give the size of a sample when it is decoded.
  if (type === "ulaw" || type === "alaw") bitsPerSample = 8;
  const boxesStart = start + (SOUND_ENTRY_SIZES[version] ?? 36);
  const esds = type === "mp4a" ? parseEsds(moov, boxesStart, end) : undefined;
  return {
    channelCount: esds?.channelCount ?? channelCount,
    // Other codecs state their layout in the stream.
    hasUnlabelledChannels: isPcmFourcc(type) && !listBoxes(moov, boxesStart, end).some(labelsChannels(moov)),
    bitsPerSample,
    sampleRate: Number.isFinite(sampleRate) && sampleRate > 0 ? sampleRate : undefined,
    audioObjectType: esds?.objectType,
    aacObjectType: esds?.aacObjectType,
    aacConfig: esds?.aacConfig,
    isAacLayoutInStream: esds?.isAacLayoutInStream,
  };
}

/** Tells a channel layout that names speakers from one of "discrete" or "unknown" channels. */
const labelsChannels =
  (moov: Uint8Array) =>
  ({ type, body, end }: BoxEntry): boolean => {
    if (type === "chnl") return true;
    if (type !== "chan" || end - body < 16) return false;
    const view = viewOf(moov);
    const [tag, bitmap, descriptions] = [4, 8, 12].map((at) => view.getUint32(body + at));
    if (tag === CHANNEL_LAYOUT.bitmap) return bitmap !== 0;
    if (tag !== CHANNEL_LAYOUT.descriptions) return !CHANNEL_LAYOUT.unlabelled.includes((tag ?? 0) >>> 16);
    const count = Math.min(descriptions ?? 0, Math.floor((end - body - 16) / 20));
    const labels = Array.from({ length: count }, (_, index) => view.getUint32(body + 16 + 20 * index));
    return count > 0 && labels.every((label) => label > 0 && label <= LAST_SPEAKER_LABEL);
  };

/** Reads the first esds among the boxes in [from, to). */
export function parseEsds(moov: Uint8Array, from: number, to: number): EsdsInfo | undefined {
  const esds = listBoxes(moov, from, to).find((box) => box.type === "esds");
  if (!esds) return undefined;
  const { end } = esds;
  let at = esds.body + 4;
  const peek = (ahead = 0) => (at + ahead < end ? (moov[at + ahead] ?? 0) : 0);
  /** Steps over a descriptor's tag and its length of up to four 7-bit groups, and returns the length. */
  const enterDescriptor = () => {
    let length = 0;
    at++;
    for (let groups = 0, more = true; more && groups < 4; groups++, at++) {
      length = (length << 7) | (peek() & 0x7f);
      more = peek() >= 0x80;
    }
    return length;
  };

  if (peek() !== ES_DESCRIPTOR) return undefined;
  enterDescriptor();
  const flags = peek(2);
  at += 3;
  if (flags & 0x80) at += 2; // dependsOn_ES_ID
  if (flags & 0x40) at += 1 + peek(); // URL
  if (flags & 0x20) at += 2; // OCR_ES_Id

  if (peek() !== DECODER_CONFIG_DESCRIPTOR) return undefined;
  const configLength = enterDescriptor();
  if (at >= end) return undefined;
  const objectType = peek();
  at += 13;
  if (configLength <= 13 || peek() !== DECODER_SPECIFIC_INFO) return { objectType };
  const length = enterDescriptor();
  if (length < 1 || at >= end) return { objectType };

  return {
    objectType,
    ...parseAudioSpecificConfig(moov.subarray(at, Math.min(at + length, end))),
    ...(at + length <= end && { aacConfig: { offset: at, length } }),
  };
}

function parseAudioSpecificConfig(
  config: Uint8Array,
): Pick<EsdsInfo, "aacObjectType" | "channelCount" | "isAacLayoutInStream"> {
  // Padded, so that the fields missing from a truncated one read as 0.
  const padded = new Uint8Array(6);
  padded.set(config.subarray(0, padded.length));
  const bits = new BitReader(padded);
  const shortType = bits.readBits(5);
  const aacObjectType = shortType === 31 ? 32 + bits.readBits(6) : shortType;
  if (bits.readBits(4) === 15) bits.skip(24); // sampling frequency
  const configuration = bits.readBits(4);
  const channels = CHANNELS_BY_CONFIGURATION[configuration];
  // Parametric stereo is coded as one channel.
  return {
    aacObjectType,
    channelCount: aacObjectType === HE_AAC_V2 ? 2 : channels,
    ...(configuration === 0 && { isAacLayoutInStream: true }),
  };
}
