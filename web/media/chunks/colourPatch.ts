import { isH264Fourcc, isHevcFourcc } from "../container/fourcc";
import type { MovTrack } from "../container/sampleTable";

const UNSPECIFIED = 2;
/** H.273's numbers for primaries, transfer function and matrix. */
const BT709 = 1;
const BT601 = 6;

/**
 * The bitstream filter that completes what a copied stream says about its colours. Where it names only some of them,
 * or none, browsers take a whole file by its size, but segments for BT.709 in limited range.
 */
export function colourPatchArgs({ codecFourCC, colour, width = 0, height = 0 }: MovTrack): string[] {
  const filter = isH264Fourcc(codecFourCC) ? "h264_metadata" : isHevcFourcc(codecFourCC) && "hevc_metadata";
  const { primaries = UNSPECIFIED, transfer = UNSPECIFIED, matrix = UNSPECIFIED } = colour ?? {};
  if (!filter || ![primaries, transfer, matrix].includes(UNSPECIFIED)) return [];
  const isHd = width >= 1280 || height > 576;
  const assumed = matrix === UNSPECIFIED ? (isHd ? BT709 : BT601) : matrix === 5 ? BT601 : matrix;
  const isAsAssumed = assumed === BT709 && !colour?.fullRange;
  if (isAsAssumed || (assumed !== BT709 && assumed !== BT601)) return [];
  const orAssumed = (value: number) => (value === UNSPECIFIED ? assumed : value);
  return [
    `${filter}=colour_primaries=${orAssumed(primaries)}:transfer_characteristics=${orAssumed(transfer)}:matrix_coefficients=${orAssumed(matrix)}`,
  ];
}
