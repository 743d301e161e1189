import { isH264Fourcc } from "../container/fourcc";
import { type H264Config, parseH264Config, readReferenceMarking } from "../container/h264SliceHeader";
import { compositionTimes, type MovTrack } from "../container/sampleTable";
import { type ByteSource, readRange } from "../container/sourceFile";
import { closedGopKeyframes } from "./preroll";

const SAMPLE_HEAD_BYTES = 8192;
const CONCURRENT_READS = 16;
/** An encoder treats all its open GOPs alike. */
const MAX_CHECKED_GOPS = 50;

/**
 * Whether decoders can start on the keyframes of H.264 video. The frames behind the keyframe of an open GOP can release
 * references from before it. Who starts on that keyframe doesn't have them, and browsers stop with an error.
 */
export async function canStartOnKeyframes(file: ByteSource, track: MovTrack): Promise<boolean> {
  const { codecFourCC, avcConfig, keyframeSamples } = track;
  const config = isH264Fourcc(codecFourCC) && avcConfig && parseH264Config(avcConfig);
  if (!config) return true;
  const closed = new Set(closedGopKeyframes(track));
  const open = keyframeSamples.filter((sample) => !closed.has(sample));
  // An open GOP without B-frames before its keyframe looks like a closed one.
  const suspects = open.length > 0 ? open : keyframeSamples;
  const step = Math.ceil(suspects.length / MAX_CHECKED_GOPS);
  for (const keyframe of suspects.filter((_, index) => index % step === 0)) {
    if (await needsEarlierFrames(file, track, keyframe, config)) return false;
  }
  return true;
}

/** The keyframes that every decoder can start on: unlike those of open GOPs, they make it forget all earlier frames. */
export async function findIdrFrames(file: ByteSource, track: MovTrack): Promise<number[]> {
  const { avcConfig, keyframeSamples } = track;
  const config = avcConfig && parseH264Config(avcConfig);
  const idrFrames: number[] = [];
  for (let first = 0; config && first < keyframeSamples.length; first += CONCURRENT_READS) {
    const batch = keyframeSamples.slice(first, first + CONCURRENT_READS);
    const markings = await Promise.all(batch.map((sample) => readMarking(file, track, sample, config)));
    idrFrames.push(...batch.filter((_, index) => markings[index]?.isIdr));
  }
  return idrFrames;
}

async function readMarking(file: ByteSource, track: MovTrack, sample: number, config: H264Config) {
  const offset = track.sampleOffsets[sample] ?? 0;
  const end = offset + Math.min(SAMPLE_HEAD_BYTES, track.stsz[sample] ?? 0);
  return readReferenceMarking(await readRange(file, offset, end), config);
}

async function needsEarlierFrames(
  file: ByteSource,
  track: MovTrack,
  keyframe: number,
  config: H264Config,
): Promise<boolean> {
  const read = (sample: number) => readMarking(file, track, sample, config);
  const start = await read(keyframe);
  if (!start || start.isIdr) return false;
  const frameNumbers = 2 ** config.sps.frameNumBits;
  const followers = await Promise.all(samplesUpToNextShown(track, keyframe).map(read));
  return [start, ...followers].some((marking) => {
    if (!marking) return false;
    const frames = (marking.frameNum - start.frameNum + frameNumbers) % frameNumbers;
    // Fields are numbered in pairs.
    const distance = marking.isField ? 2 * frames + 1 : frames;
    return marking.releases.some((released) => released > distance);
  });
}

/** The samples behind a keyframe, up to the first one that is shown after it. */
function samplesUpToNextShown(track: MovTrack, keyframe: number): number[] {
  const times = compositionTimes(track);
  const samples: number[] = [];
  for (let sample = keyframe + 1; sample < track.sampleOffsets.length; sample++) {
    samples.push(sample);
    if ((times[sample] ?? 0) > (times[keyframe] ?? 0)) break;
  }
  return samples;
}
