import { viewOf } from "../container/boxes";
import { isHevcFourcc } from "../container/fourcc";
import { decodeTimes, type MovTrack } from "../container/sampleTable";
import { type ByteSource, readRange } from "../container/sourceFile";

const SAMPLE_HEAD_BYTES = 8192;
const CONCURRENT_READS = 16;
const MAX_IDR_GAP_SEC = 4;
const IDR_NAL_TYPES = [19, 20];
/** BLA and CRA pictures. */
const OPEN_NAL_TYPES = [16, 17, 18, 21];
const LAST_VCL_NAL_TYPE = 31;

export interface HevcRandomAccessScan {
  idrCount: number;
  openCount: number;
  /** The longest time without an IDR picture, the start and the end of the file included. */
  maxIdrGapSec: number;
  idrSampleIndices: number[];
}

/** Tells IDR pictures from open ones, which the container marks alike. Undefined unless HEVC with sync samples. */
export async function scanHevcRandomAccess(
  file: ByteSource,
  track: MovTrack,
): Promise<HevcRandomAccessScan | undefined> {
  const { keyframeSamples, sampleOffsets, timescale } = track;
  if (!isHevcFourcc(track.codecFourCC) || keyframeSamples.length === 0 || sampleOffsets.length === 0)
    return undefined;

  const readNalType = async (sample: number) => {
    const offset = sampleOffsets[sample];
    return offset === undefined
      ? -1
      : firstVclNalType(await readRange(file, offset, offset + SAMPLE_HEAD_BYTES));
  };
  const types: number[] = [];
  for (let first = 0; first < keyframeSamples.length; first += CONCURRENT_READS) {
    types.push(
      ...(await Promise.all(keyframeSamples.slice(first, first + CONCURRENT_READS).map(readNalType))),
    );
  }

  const idrSampleIndices = keyframeSamples.filter((_, i) => IDR_NAL_TYPES.includes(types[i] ?? -1));
  const times = decodeTimes(track);
  const marks = [...idrSampleIndices, track.stsz.length].map((sample) => times[sample] ?? 0);
  const maxGapTicks = marks.reduce((gap, time, i) => Math.max(gap, time - (marks[i - 1] ?? 0)), 0);
  return {
    idrCount: idrSampleIndices.length,
    openCount: types.filter((type) => OPEN_NAL_TYPES.includes(type)).length,
    maxIdrGapSec: timescale > 0 ? maxGapTicks / timescale : 0,
    idrSampleIndices,
  };
}

export function hasOpenGopProblem(scan: HevcRandomAccessScan | undefined): boolean {
  return scan !== undefined && scan.openCount > 0 && scan.maxIdrGapSec > MAX_IDR_GAP_SEC;
}

/** Walks NAL units with 4-byte lengths to the first slice. Returns -1 when the bytes show none. */
function firstVclNalType(bytes: Uint8Array): number {
  const view = viewOf(bytes);
  for (let at = 0; at + 4 < bytes.length; at += 4 + view.getUint32(at)) {
    const header = view.getUint8(at + 4);
    if (view.getUint32(at) === 0 || header >= 0x80) break;
    if (header >> 1 <= LAST_VCL_NAL_TYPE) return header >> 1;
  }
  return -1;
}
