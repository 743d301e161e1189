// Reads the sequence parameter sets of H.264 and HEVC as far as their VUI.
// The trailing comments name the skipped syntax elements as the two standards do.
import { BitReader } from "./BitReader";
import { viewOf } from "./boxes";

/** Profiles whose SPS carries the chroma format, bit depths and scaling matrices. */
const H264_HIGH_PROFILE_IDCS = new Set([44, 83, 86, 100, 110, 118, 122, 128, 134, 135, 138, 139, 244]);
const EXTENDED_SAR = 255;
const HEVC_NAL_SPS = 33;

/** ITU-T H.273 code points. */
export interface ColourDescription {
  primaries: number;
  transfer: number;
  matrix: number;
  fullRange?: boolean;
}

export type H264VuiTiming = { colour?: ColourDescription } & (
  | { timingInfoPresent: false }
  | { timingInfoPresent: true; numUnitsInTick: number; timeScale: number; fixedFrameRate: boolean }
);

/** What an SPS says about the slice headers that refer to it. */
export interface H264SliceSyntax {
  hasSeparatePlanes: boolean;
  hasChroma: boolean;
  frameNumBits: number;
  /** 0 unless the picture order count is written out. */
  pocLsbBits: number;
  /** Its expected changes are corrected. */
  hasPocDeltas: boolean;
  isFrameOnly: boolean;
}

export function removeEmulationPrevention(bytes: Uint8Array): Uint8Array {
  return bytes.filter((byte, i) => !(byte === 3 && bytes[i - 1] === 0 && bytes[i - 2] === 0));
}

/** Takes the NAL unit with its header. Returns null for a truncated one. */
export const parseH264SliceSyntax = (nal: Uint8Array) => parseNal(nal, readH264SliceSyntax);

/** Takes the NAL unit with its header. Returns null for a truncated one. */
export function parseH264SpsTiming(nal: Uint8Array): H264VuiTiming | null {
  return parseNal<H264VuiTiming>(nal, (bits) => {
    readH264SliceSyntax(bits);
    bits.skip(1);
    if (bits.readFlag()) bits.skipGolomb(4); // frame cropping
    if (!bits.readFlag()) return { timingInfoPresent: false };

    const colour = readVuiColour(bits) ?? undefined;
    if (bits.readFlag()) bits.skipGolomb(2); // chroma sample location
    if (!bits.readFlag()) return { colour, timingInfoPresent: false };
    return {
      colour,
      timingInfoPresent: true,
      numUnitsInTick: bits.readBits(32),
      timeScale: bits.readBits(32),
      fixedFrameRate: bits.readFlag(),
    };
  });
}

/** Takes the NAL unit with its header. Returns null when it is malformed or describes no colour. */
export function parseHevcSpsColour(nal: Uint8Array): ColourDescription | null {
  return parseNal(nal, (bits) => {
    bits.skip(20); // NAL header, sps_video_parameter_set_id
    const maxSubLayersMinus1 = bits.readBits(3);
    bits.skip(1);
    skipProfileTierLevel(bits, maxSubLayersMinus1);
    bits.skipGolomb(1); // sps_seq_parameter_set_id
    if (bits.readUe() === 3) bits.skip(1); // chroma_format_idc
    bits.skipGolomb(2); // picture size
    if (bits.readFlag()) bits.skipGolomb(4); // conformance window
    bits.skipGolomb(2); // bit depths
    const pocLsbBits = bits.readUe() + 4;
    bits.skipGolomb(3 * (bits.readFlag() ? maxSubLayersMinus1 + 1 : 1)); // sub-layer ordering
    bits.skipGolomb(6); // block sizes and depths
    if (bits.readFlag() && bits.readFlag()) skipHevcScalingLists(bits);
    bits.skip(2); // amp, sample adaptive offset
    if (bits.readFlag()) {
      bits.skip(8); // PCM
      bits.skipGolomb(2);
      bits.skip(1);
    }

    const shortTermSets = bits.readUe();
    if (shortTermSets > 64) return null;
    let deltaPocs: number | undefined;
    for (let i = 0; i < shortTermSets; i++) deltaPocs = parseShortTermRefPicSet(bits, deltaPocs);
    if (bits.readFlag()) {
      const longTermPictures = bits.readUe();
      if (longTermPictures > 32) return null;
      bits.skip(longTermPictures * (pocLsbBits + 1));
    }
    bits.skip(2); // temporal MVP, strong intra smoothing
    return bits.readFlag() ? readVuiColour(bits) : null;
  });
}

/** Returns the first SPS in the body of an hvcC box. */
export function findHevcSps(hvcC: Uint8Array): Uint8Array | null {
  const view = viewOf(hvcC);
  let at = 23;
  for (let arrays = hvcC[22] ?? 0; arrays > 0; arrays--) {
    if (at + 3 > hvcC.length) return null;
    const type = view.getUint8(at) & 63;
    let units = view.getUint16(at + 1);
    for (at += 3; units > 0; units--) {
      if (at + 2 > hvcC.length) return null;
      const end = at + 2 + view.getUint16(at);
      if (end > hvcC.length) return null;
      if (type === HEVC_NAL_SPS) return hvcC.subarray(at + 2, end);
      at = end;
    }
  }
  return null;
}

function parseNal<Result>(nal: Uint8Array, parse: (bits: BitReader) => Result | null): Result | null {
  try {
    return parse(new BitReader(removeEmulationPrevention(nal)));
  } catch {
    return null;
  }
}

/** Reads the start of the VUI, which both codecs share. */
function readVuiColour(bits: BitReader): ColourDescription | null {
  if (bits.readFlag() && bits.readBits(8) === EXTENDED_SAR) bits.skip(32);
  if (bits.readFlag()) bits.skip(1); // overscan
  if (!bits.readFlag()) return null; // video_signal_type_present_flag
  bits.skip(3);
  const fullRange = bits.readFlag();
  if (!bits.readFlag()) return null;
  return { primaries: bits.readBits(8), transfer: bits.readBits(8), matrix: bits.readBits(8), fullRange };
}

/** Reads an SPS up to its macroblock structure. */
function readH264SliceSyntax(bits: BitReader): H264SliceSyntax {
  bits.skip(8); // NAL header
  const profileIdc = bits.readBits(8);
  bits.skip(16); // constraint flags, level_idc
  bits.skipGolomb(1); // seq_parameter_set_id
  const planes = H264_HIGH_PROFILE_IDCS.has(profileIdc)
    ? readH264HighProfileFields(bits)
    : { hasSeparatePlanes: false, hasChroma: true };

  const frameNumBits = bits.readUe() + 4;
  const picOrderCntType = bits.readUe();
  const pocLsbBits = picOrderCntType === 0 ? bits.readUe() + 4 : 0;
  const hasPocDeltas = picOrderCntType === 1 && !bits.readFlag();
  if (picOrderCntType === 1) {
    bits.skipGolomb(2);
    bits.skipGolomb(bits.readUe()); // offset_for_ref_frame
  }
  bits.skipGolomb(1); // max_num_ref_frames
  bits.skip(1);
  bits.skipGolomb(2); // size in macroblocks
  const isFrameOnly = bits.readFlag();
  if (!isFrameOnly) bits.skip(1);
  return { ...planes, frameNumBits, pocLsbBits, hasPocDeltas, isFrameOnly };
}

function readH264HighProfileFields(
  bits: BitReader,
): Pick<H264SliceSyntax, "hasSeparatePlanes" | "hasChroma"> {
  const chromaFormat = bits.readUe();
  const is444 = chromaFormat === 3;
  const hasSeparatePlanes = is444 && bits.readFlag();
  bits.skipGolomb(2); // bit depths
  bits.skip(1);
  const scalingLists = bits.readFlag() ? (is444 ? 12 : 8) : 0;
  for (let list = 0; list < scalingLists; list++) {
    if (!bits.readFlag()) continue;
    // A scale of 0 ends the list early.
    for (let left = list < 6 ? 16 : 64, scale = 8; left > 0 && scale !== 0; left--) {
      scale = (scale + bits.readSe() + 256) % 256;
    }
  }
  return { hasSeparatePlanes, hasChroma: chromaFormat > 0 && !hasSeparatePlanes };
}

function skipProfileTierLevel(bits: BitReader, subLayers: number): void {
  bits.skip(96); // general profile and level
  let subLayerBits = 0;
  for (let i = 0; i < subLayers; i++) subLayerBits += (bits.readFlag() ? 88 : 0) + (bits.readFlag() ? 8 : 0);
  if (subLayers > 0) bits.skip(2 * (8 - subLayers));
  bits.skip(subLayerBits);
}

function skipHevcScalingLists(bits: BitReader): void {
  for (let sizeId = 0; sizeId < 4; sizeId++) {
    for (let matrixId = 0; matrixId < 6; matrixId += sizeId === 3 ? 3 : 1) {
      const coefficients = Math.min(64, 1 << (4 + 2 * sizeId)) + (sizeId > 1 ? 1 : 0);
      bits.skipGolomb(bits.readFlag() ? coefficients : 1);
    }
  }
}

/** Returns the set's number of delta POCs, which the next set may be predicted from. */
function parseShortTermRefPicSet(bits: BitReader, previousDeltaPocs: number | undefined): number {
  if (previousDeltaPocs !== undefined && bits.readFlag()) {
    bits.skip(1);
    bits.skipGolomb(1);
    let used = 0;
    for (let i = 0; i <= previousDeltaPocs; i++) {
      if (bits.readFlag() || bits.readFlag()) used++; // used_by_curr_pic_flag, use_delta_flag
    }
    return used;
  }
  const negative = bits.readUe();
  const positive = bits.readUe();
  if (negative > 16 || positive > 16) throw new Error("st_ref_pic_set: out of range");
  for (let i = 0; i < negative + positive; i++) {
    bits.skipGolomb(1);
    bits.skip(1);
  }
  return negative + positive;
}
