// Reads the slice headers of H.264 as far as the marking of reference pictures.
// The trailing comments name the skipped syntax elements as the standard does.
import { BitReader } from "./BitReader";
import { viewOf } from "./boxes";
import { type H264SliceSyntax, parseH264SliceSyntax, removeEmulationPrevention } from "./parameterSets";

const NAL = { slice: 1, idrSlice: 5 };
const SLICE = { p: 0, b: 1, i: 2, sp: 3, si: 4 };
const END_OF_MODIFICATIONS = 3;
/** Far more than a slice header takes. */
const MAX_HEADER_BYTES = 1024;

/** Which parameters the pictures of a track use. */
export interface H264Config {
  lengthSize: number;
  sps: H264SliceSyntax;
  pps: Map<number, H264PictureParameters>;
}

interface H264PictureParameters {
  hasFieldOrder: boolean;
  activeReferences: [number, number];
  weightsP: boolean;
  /** Only explicit weights are written into the slices. */
  weightsB: boolean;
  hasRedundantSlices: boolean;
}

export interface ReferenceMarking {
  isIdr: boolean;
  isField: boolean;
  frameNum: number;
  /** How many picture numbers back the short-term references lie that this picture releases. */
  releases: number[];
}

/** Takes the body of an avcC box. Undefined when it has no readable parameter sets: they may be in the stream. */
export function parseH264Config(avcC: Uint8Array): H264Config | undefined {
  let at = 5;
  const readSets = (count: number) =>
    Array.from({ length: count }, () => {
      const start = at + 2;
      at = start + (((avcC[at] ?? 0) << 8) | (avcC[at + 1] ?? 0));
      return avcC.subarray(start, at);
    });
  const [firstSps] = readSets((avcC[at++] ?? 0) & 31);
  const sps = firstSps && parseH264SliceSyntax(firstSps);
  if (!sps) return undefined;
  const pps = new Map(readSets(avcC[at++] ?? 0).flatMap((set) => tryRead(set, readPps) ?? []));
  return { lengthSize: ((avcC[4] ?? 0) & 3) + 1, sps, pps };
}

/** Reads the first slice of a sample, whose end may be missing. Undefined when it has none that can be read. */
export function readReferenceMarking(sample: Uint8Array, config: H264Config): ReferenceMarking | undefined {
  const { lengthSize } = config;
  const view = viewOf(sample);
  const lengthAt = (at: number) =>
    Array.from({ length: lengthSize }, (_, byte) => view.getUint8(at + byte)).reduce(
      (a, b) => a * 256 + b,
      0,
    );
  for (let at = 0; at + lengthSize < sample.length; at += lengthSize + lengthAt(at)) {
    const nal = sample.subarray(at + lengthSize, at + lengthSize + Math.min(lengthAt(at), MAX_HEADER_BYTES));
    const type = (nal[0] ?? 0) & 31;
    if (type === NAL.slice || type === NAL.idrSlice) return tryRead(nal, (bits) => readSlice(bits, config));
  }
  return undefined;
}

function tryRead<Result>(nal: Uint8Array, read: (bits: BitReader) => Result): Result | undefined {
  try {
    return read(new BitReader(removeEmulationPrevention(nal)));
  } catch {
    return undefined;
  }
}

function readPps(bits: BitReader): [id: number, H264PictureParameters][] {
  bits.skip(8); // NAL header
  const id = bits.readUe();
  bits.skipGolomb(1); // seq_parameter_set_id
  bits.skip(1); // entropy_coding_mode_flag
  const hasFieldOrder = bits.readFlag();
  // Slice groups exist only in profiles that neither cameras nor browsers know.
  if (bits.readUe() > 0) return [];
  const activeReferences: [number, number] = [bits.readUe() + 1, bits.readUe() + 1];
  const weightsP = bits.readFlag();
  const weightsB = bits.readBits(2) === 1;
  bits.skipGolomb(3); // quantiser and chroma offset
  bits.skip(2); // deblocking control, constrained intra prediction
  const hasRedundantSlices = bits.readFlag();
  return [[id, { hasFieldOrder, activeReferences, weightsP, weightsB, hasRedundantSlices }]];
}

function readSlice(bits: BitReader, { sps, pps }: H264Config): ReferenceMarking | undefined {
  bits.skip(1);
  const isReference = bits.readBits(2) > 0;
  const isIdr = bits.readBits(5) === NAL.idrSlice;
  bits.skipGolomb(1); // first_mb_in_slice
  const type = bits.readUe() % 5;
  const picture = pps.get(bits.readUe());
  if (!picture) return undefined;
  if (sps.hasSeparatePlanes) bits.skip(2); // colour_plane_id
  const frameNum = bits.readBits(sps.frameNumBits);
  const isField = !sps.isFrameOnly && bits.readFlag();
  if (isField) bits.skip(1); // bottom_field_flag
  if (isIdr || !isReference) return { isIdr, isField, frameNum, releases: [] };

  const hasFieldOrder = picture.hasFieldOrder && !isField;
  bits.skip(sps.pocLsbBits);
  if (sps.pocLsbBits > 0 && hasFieldOrder) bits.skipGolomb(1); // delta_pic_order_cnt_bottom
  if (sps.hasPocDeltas) bits.skipGolomb(hasFieldOrder ? 2 : 1); // delta_pic_order_cnt
  if (picture.hasRedundantSlices) bits.skipGolomb(1); // redundant_pic_cnt
  if (type === SLICE.b) bits.skip(1); // direct_spatial_mv_pred_flag

  const lists = type === SLICE.i || type === SLICE.si ? 0 : type === SLICE.b ? 2 : 1;
  let references = picture.activeReferences.slice(0, lists);
  if (lists > 0 && bits.readFlag()) references = references.map(() => bits.readUe() + 1);
  for (const _list of references) {
    if (bits.readFlag()) while (bits.readUe() !== END_OF_MODIFICATIONS) bits.skipGolomb(1);
  }
  if (type === SLICE.b ? picture.weightsB : lists > 0 && picture.weightsP) {
    skipWeights(bits, references, sps.hasChroma);
  }
  return { isIdr, isField, frameNum, releases: bits.readFlag() ? readReleases(bits) : [] };
}

function skipWeights(bits: BitReader, references: number[], hasChroma: boolean): void {
  bits.skipGolomb(hasChroma ? 2 : 1); // denominators
  for (let left = references.reduce((sum, count) => sum + count, 0); left > 0; left--) {
    if (bits.readFlag()) bits.skipGolomb(2);
    if (hasChroma && bits.readFlag()) bits.skipGolomb(4);
  }
}

/** Reads the memory management control operations. */
function readReleases(bits: BitReader): number[] {
  const releases: number[] = [];
  for (;;) {
    const operation = bits.readUe();
    if (operation === 0) return releases;
    // 1 releases a short-term reference, 3 turns it into a long-term one.
    if (operation === 1 || operation === 3) releases.push(bits.readUe() + 1);
    if (operation !== 1 && operation !== 5) bits.skipGolomb(1);
  }
}
