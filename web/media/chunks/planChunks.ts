import {
  compositionTimes,
  decodeTimes,
  earliest,
  type MovTrack,
  type ParsedMovie,
  type SampleRange,
  sampleDuration,
  sampleSize,
  trackSeconds,
} from "../container/sampleTable";
import type { TopLevelAtom } from "../container/scanTopLevelAtoms";
import { chooseChunkDuration, chooseHlsSegmentDuration } from "./chunkSizes";
import { requireVideoTrack } from "./chunkSource";
import {
  audibleSeconds,
  audioHasPauses,
  editListHidesFrames,
  editListInfo,
  partStartSeconds,
  shownParts,
  shownSampleCount,
} from "./editList";
import { sourceRate } from "./frameRates";

/**
 * The audio must reach this far into the last chunk to be sure that the chunk gets an audio frame. Copied audio may have
 * none in a last chunk of one video frame.
 */
const AUDIO_REACH_SEC = 0.1;

/** A run of video samples that starts on a keyframe and becomes one segment. */
export interface ChunkPlanEntry extends SampleRange {
  index: number;
  /** Relative to the start of the mdat payload. */
  mdatByteStart: number;
  mdatByteEnd: number;
  /** Seconds on the presentation timeline. */
  startTime: number;
  duration: number;
  /** The same start as a composition time of the media, in ticks. */
  mediaStart: number;
  /** An earlier keyframe that a transcode must decode from, because the chunk starts inside an open GOP. */
  prerollSampleStart?: number;
  /** What the edit list hides of the first chunk. */
  editTrim?: { frames: number; sec: number };
  /** Where the edit list cuts something out of the video: the number of the part that holds this chunk. */
  part?: number;
  /** The file's audio starts late, pauses or ends early. Every chunk then fills it up with silence. */
  padAudio?: boolean;
}

export interface ChunkPlanSummary {
  handlerType: string;
  timescale: number;
  totalSamples: number;
  fps: number;
  /** Seconds shown, after the edit. */
  duration: number;
  chunkCount: number;
  avgBitrateMbps: number;
  targetChunkDuration: number;
  hlsSegmentDuration: number;
}

/**
 * Cuts the video at the first keyframe after each `targetSec`; with an empty `keyframes` list, at any sample.
 * Samples that the edit list hides from both ends, and those that lie in no stored chunk, are left out.
 */
export function planChunks(
  movie: ParsedMovie,
  targetSec: number,
  mdat: Pick<TopLevelAtom, "offset" | "headerSize">,
  keyframes?: readonly number[],
): ChunkPlanEntry[] {
  const plan: ChunkPlanEntry[] = [];
  const parts = shownParts(movie);
  for (const [part, partMovie] of parts.entries()) {
    const startTime = partStartSeconds(movie, partMovie);
    // Where nothing is shown between two parts, the last frame stays.
    const before = plan.at(-1);
    if (before) before.duration = startTime - before.startTime;
    for (const chunk of planPart(partMovie, targetSec, mdat, keyframes)) {
      const place = { index: plan.length, startTime: startTime + chunk.startTime };
      plan.push({ ...chunk, ...place, ...(parts.length > 1 && { part }) });
    }
  }
  return lacksAudio(movie, plan.at(-1)) ? plan.map((chunk) => ({ ...chunk, padAudio: true })) : plan;
}

function planPart(
  movie: ParsedMovie,
  targetSec: number,
  mdat: Pick<TopLevelAtom, "offset" | "headerSize">,
  keyframes?: readonly number[],
): ChunkPlanEntry[] {
  const track = requireVideoTrack(movie);
  if (!track.timescale) throw new Error("Video track has no timescale");
  const ranges = cutSamples(track, targetSec * track.timescale, new Set(keyframes ?? track.keyframeSamples));
  const last = ranges.at(-1);
  if (!last) return [];

  // A chunk starts when its earliest frame is shown. With B-frames and a variable rate, that can be seconds
  // away from its decode time.
  const times = compositionTimes(track).subarray(0, last.sampleEnd);
  const startTicks = (range: SampleRange) => earliest(times.subarray(range.sampleStart, range.sampleEnd));
  // Matroska often doesn't say how long the last frame stays.
  const lastDuration = Math.max(
    sampleDuration(track, last.sampleEnd - 1),
    Math.round(track.timescale / sourceRate(track)),
  );
  const endTicks = Math.min(
    times.reduce((a, b) => Math.max(a, b)) + lastDuration,
    track.editEndTime ?? Infinity,
  );
  const firstTicks = earliest(times);
  const zeroTicks = editListHidesFrames(movie) ? (track.editMediaTime ?? 0) : firstTicks;

  const payloadStart = mdat.offset + mdat.headerSize;
  const byteAt = (sample: number) => (track.sampleOffsets[sample] ?? 0) - payloadStart;
  const plan: ChunkPlanEntry[] = [];
  for (const [position, range] of ranges.entries()) {
    const { sampleStart, sampleEnd } = range;
    const next = ranges[position + 1];
    const end = next ? startTicks(next) : endTicks;
    if (end <= zeroTicks) continue;
    const start = plan.length === 0 ? zeroTicks : startTicks(range);
    const hiddenFrames = times.subarray(sampleStart, sampleEnd).filter((time) => time < zeroTicks).length;
    plan.push({
      ...range,
      index: plan.length,
      mdatByteStart: sampleStart === 0 ? 0 : byteAt(sampleStart),
      mdatByteEnd: next ? byteAt(sampleEnd) : byteAt(sampleEnd - 1) + sampleSize(track, sampleEnd - 1),
      startTime: (start - zeroTicks) / track.timescale,
      mediaStart: start,
      duration: (end - start) / track.timescale,
      ...(hiddenFrames > 0 && {
        editTrim: { frames: hiddenFrames, sec: (zeroTicks - startTicks(range)) / track.timescale },
      }),
    });
  }
  return plan;
}

/** `mediaBytes` is the size of the mdat payload. */
export function summarizeChunkPlan(
  movie: ParsedMovie,
  mediaBytes: number,
  targetSec?: number,
): ChunkPlanSummary {
  const track = requireVideoTrack(movie);
  const rawSec = trackSeconds(track);
  const duration = Math.max(0, editListInfo(movie).shownVideoSec);
  const targetChunkDuration = targetSec ?? chooseChunkDuration(track, mediaBytes, rawSec);
  return {
    handlerType: track.handlerType,
    timescale: track.timescale,
    totalSamples: track.stsz.length,
    fps: track.stsz.length / rawSec,
    duration,
    chunkCount: Math.ceil(duration / targetChunkDuration),
    avgBitrateMbps: (mediaBytes * 8) / (rawSec * 1_000_000),
    targetChunkDuration,
    hlsSegmentDuration: chooseHlsSegmentDuration(mediaBytes, rawSec),
  };
}

/** A stream copy cannot drop frames; asking for one on a trimmed chunk is the caller's mistake. */
export function reportUncopyableEdit({ index, editTrim }: ChunkPlanEntry): void {
  if (!editTrim) return;
  console.error(
    `[ChunkProcessor] chunk ${index}: the edit list hides ${editTrim.frames} frames, which a stream copy cannot do — the caller must transcode`,
  );
}

function cutSamples(track: MovTrack, targetTicks: number, cuts: ReadonlySet<number>): SampleRange[] {
  const times = decodeTimes(track);
  const count = shownSampleCount(track);
  const ranges: SampleRange[] = [];
  for (let sampleStart = 0, next = 1; next <= count; next++) {
    const isLongEnough = (times[next] ?? 0) - (times[sampleStart] ?? 0) >= targetTicks;
    if (next === count || (isLongEnough && (cuts.size === 0 || cuts.has(next)))) {
      ranges.push({ sampleStart, sampleEnd: next });
      sampleStart = next;
    }
  }
  return ranges;
}

function lacksAudio(movie: ParsedMovie, last: ChunkPlanEntry | undefined): boolean {
  if (!last) return false;
  return (
    audioHasPauses(movie) ||
    audibleSeconds(movie) < last.startTime + Math.min(AUDIO_REACH_SEC, last.duration / 2)
  );
}
