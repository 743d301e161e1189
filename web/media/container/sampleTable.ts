import type { CodecDetails } from "./sampleEntry";

/** `count` consecutive samples with the same value, in ticks: a duration in stts, a composition offset in ctts. */
export interface SampleRun {
  count: number;
  duration: number;
}

export interface SampleToChunkRun {
  /** Counted from 1, as is `sampleDescIdx`. */
  firstChunk: number;
  samplesPerChunk: number;
  sampleDescIdx: number;
}

/** A stretch of a track's media that is shown, in ticks. */
export interface MediaEdit {
  start: number;
  end: number;
  /** When its presentation starts. */
  shownAtSec: number;
}

/** One track of an MP4 or MOV. Samples are indexed from 0, in decode order. */
export interface MovTrack extends CodecDetails {
  /** "vide", "soun" and so on. */
  handlerType: string;
  /** Ticks per second. */
  timescale: number;
  stts: SampleRun[];
  ctts?: SampleRun[];
  stsc: SampleToChunkRun[];
  chunkOffsets: Float64Array;
  /** Empty in compact mode. */
  stsz: Uint32Array;
  /** Empty in compact mode; shorter than `stsz` when the chunks hold fewer samples than it lists. */
  sampleOffsets: Float64Array;
  /** Empty when every sample is a sync sample. */
  keyframeSamples: number[];
  /** Media time at which the first non-empty edit starts. */
  editMediaTime?: number;
  /** Media time at which the last edit ends; absent when it lasts as long as the media. */
  editEndTime?: number;
  /** How long the empty edits before it delay the track. */
  editDelaySec?: number;
  /** Of the video, in the order in which they are shown. Absent unless something was cut out between them. */
  edits?: MediaEdit[];
  /** Nothing is shown between some edits. FFmpeg shows the start of the media there, whatever an editor has cut out. */
  hasGaps?: boolean;
  /** Set for video that only decoders which know this build of its encoder can decode. */
  faultyX264Build?: number;
  /** Compact mode: a very long track with one sample size (PCM) keeps these two instead of per-sample lists. */
  uniformSampleSize?: number;
  totalSampleCount?: number;
}

export type AudioMix = "mono" | "stereo" | "everyChannel";

export interface ParsedMovie {
  tracks: MovTrack[];
  videoTrack: MovTrack | null;
  audioTrack: MovTrack | null;
}

/** How to mix the channels down. */
export const audioMixOf = ({ audioTrack }: ParsedMovie): AudioMix =>
  channelMix(audioTrack?.channelCount, audioTrack?.hasUnlabelledChannels);

/** Six channels without labels are taken for 5.1, whose bass channel players leave out too. */
export function channelMix(channelCount = 2, isUnlabelled = false): AudioMix {
  if (channelCount === 1) return "mono";
  return isUnlabelled && channelCount !== 6 ? "everyChannel" : "stereo";
}

/** Samples [sampleStart, sampleEnd). */
export interface SampleRange {
  sampleStart: number;
  sampleEnd: number;
}

/** A chunk in the container's sense: samples that lie back to back in the file. */
export interface StoredChunk extends SampleRange {
  offset: number;
  sampleDescIdx: number;
}

export const sampleCount = (track: MovTrack) => track.totalSampleCount ?? track.stsz.length;

/** The number of samples whose place in the file is known. */
export const locatedSampleCount = (track: MovTrack) => track.totalSampleCount ?? track.sampleOffsets.length;

export const sampleSize = (track: MovTrack, index: number) =>
  track.uniformSampleSize ?? track.stsz[index] ?? 0;

export function sampleBytesBetween(track: MovTrack, from: number, to: number): number {
  if (track.uniformSampleSize !== undefined) return (to - from) * track.uniformSampleSize;
  return track.stsz.subarray(from, to).reduce((sum, size) => sum + size, 0);
}

export const totalTicks = (runs: readonly SampleRun[]) =>
  runs.reduce((sum, { count, duration }) => sum + count * duration, 0);

export const totalSamples = (runs: readonly SampleRun[]) => runs.reduce((sum, { count }) => sum + count, 0);

/** The length of the sample table, before any edit. */
export const trackSeconds = ({ stts, timescale }: MovTrack) =>
  timescale > 0 ? totalTicks(stts) / timescale : 0;

/** Returns the runs that cover samples [from, to), with equal neighbours merged. */
export function sliceRuns(runs: readonly SampleRun[], from: number, to: number): SampleRun[] {
  const sliced: SampleRun[] = [];
  let first = 0;
  for (const { count, duration } of runs) {
    if (first >= to) break;
    const overlap = Math.min(first + count, to) - Math.max(first, from);
    first += count;
    if (overlap <= 0) continue;
    const previous = sliced.at(-1);
    if (previous?.duration === duration) previous.count += overlap;
    else sliced.push({ count: overlap, duration });
  }
  return sliced;
}

/** The sample that plays at a time; its fraction is how much of it is over. After the end, the number of samples. */
export function samplePosition(runs: readonly SampleRun[], ticks: number): number {
  let first = 0;
  let start = 0;
  for (const { count, duration } of runs) {
    const end = start + count * duration;
    if (end > ticks) return first + Math.max(0, ticks - start) / duration;
    first += count;
    start = end;
  }
  return first;
}

/** Joined clips can switch to another sample description, with other parameter sets, at any stored chunk. */
export const changesDescription = ({ stsc }: MovTrack) => stsc.some(({ sampleDescIdx }) => sampleDescIdx > 1);

/** In ticks; 0 beyond the table. */
export const sampleDuration = (track: MovTrack, index: number) =>
  totalTicks(sliceRuns(track.stts, index, index + 1));

export const decodeTime = (track: MovTrack, index: number) => totalTicks(sliceRuns(track.stts, 0, index));

/** The decode time of every sample in `stsz`, and one more entry for the end of the last. */
export function decodeTimes(track: MovTrack): Float64Array {
  const times = new Float64Array(track.stsz.length + 1);
  expandRuns(track.stts, times.subarray(1));
  let time = 0;
  return times.map((duration) => {
    time += duration;
    return time;
  });
}

const knownCompositionTimes = new WeakMap<MovTrack, Float64Array>();

/** The composition time of every sample in `stsz`. Computed once for each track, since every chunk asks. */
export function compositionTimes(track: MovTrack): Float64Array {
  const known = knownCompositionTimes.get(track);
  if (known) return known;
  const decoded = decodeTimes(track);
  const offsets = new Float64Array(track.stsz.length);
  expandRuns(track.ctts ?? [], offsets);
  const times = offsets.map((offset, index) => offset + (decoded[index] ?? 0));
  knownCompositionTimes.set(track, times);
  return times;
}

export const earliest = (times: Float64Array) => times.reduce((a, b) => Math.min(a, b), times[0] ?? 0);

/** Walks the chunks that overlap samples [from, to), never beyond the chunk offsets. */
export function* storedChunks(
  { stsc, chunkOffsets }: Pick<MovTrack, "stsc" | "chunkOffsets">,
  from: number,
  to: number,
): Generator<StoredChunk> {
  let chunk = 0;
  let sampleStart = 0;
  for (const [run, { samplesPerChunk, sampleDescIdx }] of stsc.entries()) {
    const endChunk = Math.min((stsc[run + 1]?.firstChunk ?? Infinity) - 1, chunkOffsets.length);
    for (; chunk < endChunk; chunk++, sampleStart += samplesPerChunk) {
      if (sampleStart >= to) return;
      const sampleEnd = sampleStart + samplesPerChunk;
      if (sampleEnd > from) yield { offset: chunkOffsets[chunk] ?? 0, sampleStart, sampleEnd, sampleDescIdx };
    }
  }
}

/** The file offsets of samples [from, to); fewer when the chunks end before `to`. */
export function sampleOffsetsRange(track: MovTrack, from: number, to: number): ArrayLike<number> {
  const size = track.uniformSampleSize;
  if (size === undefined) return track.sampleOffsets.subarray(from, to);
  const offsets: number[] = [];
  for (const { offset, sampleStart, sampleEnd } of storedChunks(track, from, to)) {
    for (let index = Math.max(from, sampleStart); index < Math.min(to, sampleEnd); index++) {
      offsets.push(offset + (index - sampleStart) * size);
    }
  }
  return offsets;
}

/** Writes one value per sample; a run that claims more samples than `values` holds is cut short. */
function expandRuns(runs: readonly SampleRun[], values: Float64Array): void {
  let first = 0;
  for (const { count, duration } of runs) {
    values.fill(duration, first, first + count);
    first += count;
  }
}
