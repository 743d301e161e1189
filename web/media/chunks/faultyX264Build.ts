import type { MovTrack } from "../container/sampleTable";
import { type ByteSource, readRange } from "../container/sourceFile";

const HIGH_444_PREDICTIVE = 244;
const FIRST_SOUND_BUILD = 151;
const SAMPLE_HEAD_BYTES = 8192;

/**
 * Old builds of x264 write 4:4:4 and lossless video that deviates from the standard. Decoders make up for it once they know the
 * build, but only the first frame of the stream names it: whoever starts later must be told. Returns such a build.
 */
export async function findFaultyX264Build(file: ByteSource, track: MovTrack): Promise<number | undefined> {
  const [offset] = track.sampleOffsets;
  if (track.h264ProfileIdc !== HIGH_444_PREDICTIVE || offset === undefined) return undefined;
  const head = await readRange(file, offset, offset + SAMPLE_HEAD_BYTES);
  const build = Number(/x264 - core (\d+)/.exec(new TextDecoder("latin1").decode(head))?.[1]);
  return build < FIRST_SOUND_BUILD ? build : undefined;
}
