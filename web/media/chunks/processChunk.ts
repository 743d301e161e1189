import { decodeTime, type MovTrack, sampleDuration } from "../container/sampleTable";
import type { Bytes } from "../container/sourceFile";
import { type FfmpegInstance, uniqueStem } from "../ffmpeg/FfmpegInstance";
import { argv, bitstreamFilterArgs, X264_ARGS } from "../ffmpeg/ffmpegArgs";
import { withSharedFfmpeg } from "../ffmpeg/sharedFfmpeg";
import { buildMiniMov, compositionLift } from "./buildMiniMov";
import { encodeChunkAudio, findAudioToCopy, findAudioToDecode, isCopyableAudio } from "./chunkAudio";
import { type ChunkSource, type ConvertMode, checkVersion, requireVideoTrack } from "./chunkSource";
import { chunkDecodeArgs, chunkVideoFilter, decodeFrom, outputFrames } from "./chunkVideoFilter";
import {
  fixFirstSampleDuration,
  fixStretchedLastSamples,
  listTrackFragments,
  shiftCompositionOffsets,
  shiftTfdt,
} from "./fragments";
import { outputFpsArgs } from "./frameRates";
import { type ChunkPlanEntry, reportUncopyableEdit } from "./planChunks";
import { readChunkSamples, type TrackRange } from "./readSamples";

/** An empty moov and a single fragment. */
const FMP4_OUTPUT_ARGS = argv("-f mp4 -movflags empty_moov+default_base_moof -frag_duration 999999999");

export interface ProcessChunkOptions {
  mode: ConvertMode;
  /** The shared instance is used when none is given. */
  instance?: FfmpegInstance;
  /** Applied to a remux only. */
  bitstreamFilters?: readonly string[];
}

export interface ProcessedChunk {
  /** The init boxes, then the fragment: see `splitInitSegment`. */
  segmentData: Bytes;
  miniMovSize: number;
  durationMs: number;
}

/** FFmpeg ran to its end and made no segment. */
export class ChunkFailedError extends Error {}

/** How a chunk's video is read and converted. */
interface VideoJob {
  sampleStart: number;
  decodeArgs: string[];
  args: string[];
  /** Where the segment's video starts on the decode timeline. */
  decodeStartSec: number;
}

/**
 * Turns one chunk into a fragmented-MP4 segment that lies at its place on the file's timeline. Chunks can be
 * processed in any order and on any instance. There is no time limit: the caller's watchdog catches a hang.
 */
export async function processChunk(
  source: ChunkSource,
  chunk: ChunkPlanEntry,
  options: ProcessChunkOptions,
): Promise<ProcessedChunk> {
  const { mode, instance, bitstreamFilters } = options;
  if (!instance)
    return withSharedFfmpeg((shared) => processChunk(source, chunk, { ...options, instance: shared }));

  const startedAt = performance.now();
  const { movie } = source;
  const track = requireVideoTrack(movie);
  const video = mode === "remux" ? planRemux(track, chunk, bitstreamFilters) : planTranscode(track, chunk);
  const decodesAudio =
    movie.audioTrack && (mode === "transcode" || chunk.padAudio || !isCopyableAudio(movie.audioTrack));
  const decoded = decodesAudio ? findAudioToDecode(movie, chunk) : undefined;
  const audio = decoded ? decoded.samples : findAudioToCopy(movie, chunk);

  // Unique, because a seek can start a chunk that is still running on the same instance.
  const stem = uniqueStem(`chunk_${chunk.index}`);
  const files = {
    miniMov: `${stem}.mov`,
    adts: `${stem}.aac`,
    output: `${stem}.m4a`,
    segment: `${stem}.mp4`,
  };
  try {
    const miniMov = await readMiniMov(source, chunk, video.sampleStart, audio);
    const miniMovSize = miniMov.length;
    await instance.writeFile(files.miniMov, miniMov, { transfer: true });
    const isAudioEncoded = decoded !== undefined && (await encodeChunkAudio(instance, chunk, decoded, files));

    const exitCode = await instance.exec([
      // Otherwise FFmpeg moves each of the two inputs to its own start, and the video by the delay of its B-frames.
      ...(isAudioEncoded ? ["-copyts"] : []),
      ...video.decodeArgs,
      ...["-fflags", "+genpts", "-i", files.miniMov],
      ...(isAudioEncoded ? ["-i", files.output, ...argv("-map 0:v:0 -map 1:a:0")] : []),
      ...video.args,
      // Audio that was read only as context for the encoder belongs to the neighbours.
      ...(decoded && !isAudioEncoded ? ["-an"] : ["-c:a", "copy"]),
      ...FMP4_OUTPUT_ARGS,
      files.segment,
    ]);
    if (exitCode !== 0)
      throw new ChunkFailedError(`FFmpeg ${mode} failed for chunk ${chunk.index} (exit code ${exitCode})`);

    const segmentData = await instance.readFile(files.segment);
    const audioStartSec = decoded ? decoded.startSec : (audio?.startSec ?? 0);
    placeOnTimeline(segmentData, { track, chunk, mode, videoStartSec: video.decodeStartSec, audioStartSec });
    return { segmentData, miniMovSize, durationMs: Math.round(performance.now() - startedAt) };
  } finally {
    await instance.deleteFiles(...Object.values(files));
  }
}

function planRemux(track: MovTrack, chunk: ChunkPlanEntry, bitstreamFilters?: readonly string[]): VideoJob {
  reportUncopyableEdit(chunk);
  return {
    sampleStart: chunk.sampleStart,
    decodeArgs: [],
    // Safari plays no HEVC that is labelled "hev1", which many encoders write.
    args: [
      ...argv(track.codecFourCC === "hev1" ? "-c:v copy -tag:v hvc1" : "-c:v copy"),
      ...bitstreamFilterArgs(bitstreamFilters),
    ],
    decodeStartSec: decodeTime(track, chunk.sampleStart) / track.timescale,
  };
}

function planTranscode(track: MovTrack, chunk: ChunkPlanEntry): VideoJob {
  const { first, frameSec } = outputFrames(track, chunk);
  return {
    sampleStart: decodeFrom(chunk),
    decodeArgs: chunkDecodeArgs(track),
    args: ["-vf", chunkVideoFilter(track, chunk), ...X264_ARGS, ...outputFpsArgs(track)],
    decodeStartSec: first * frameSec,
  };
}

async function readMiniMov(
  source: ChunkSource,
  { index, sampleEnd }: ChunkPlanEntry,
  sampleStart: number,
  audioRange: TrackRange | undefined,
): Promise<Bytes> {
  const track = requireVideoTrack(source.movie);
  const { video, audio } = await readChunkSamples(source.file, { track, sampleStart, sampleEnd }, audioRange);
  await checkVersion(source);
  if (video.parts.every((part) => part.length === 0)) {
    const sample = `sampleOffsets[${sampleStart}]=${track.sampleOffsets[sampleStart]} stsz[${sampleStart}]=${track.stsz[sampleStart]}`;
    console.error(`[ChunkProcessor] chunk ${index}: EMPTY video data! ${sample}`);
  }
  return buildMiniMov(source, video, audio);
}

function placeOnTimeline(
  segment: Bytes,
  place: {
    track: MovTrack;
    chunk: ChunkPlanEntry;
    mode: ConvertMode;
    videoStartSec: number;
    audioStartSec: number;
  },
): void {
  const { track, chunk, mode } = place;
  const fragments = listTrackFragments(segment);
  if (!fragments.some(({ handlerType }) => handlerType === "vide")) {
    throw new ChunkFailedError(
      `FFmpeg produced empty output for chunk ${chunk.index} — codec likely unsupported`,
    );
  }
  // A copied chunk may really end with a still; shortening it would leave a hole in the video.
  const lastDuration = (back: number) => sampleDuration(track, chunk.sampleEnd - back);
  const endsWithStill = mode === "remux" && lastDuration(1) > 2 * lastDuration(2);
  const stretched = fixStretchedLastSamples(
    fragments.filter(({ handlerType }) => !(endsWithStill && handlerType === "vide")),
  );
  if (stretched > 0)
    console.warn(`[HLS] chunk ${chunk.index}: ${stretched} stretched last sample(s) set back`);

  const firstSampleSec =
    mode === "remux" ? sampleDuration(track, chunk.sampleStart) / track.timescale : undefined;
  const stretchSec = fixFirstSampleDuration(fragments, firstSampleSec);
  shiftTfdt(fragments, place.videoStartSec, place.audioStartSec - stretchSec);
  if (mode === "remux") {
    // The presentation starts with the first frame that is shown.
    const zeroTicks = chunk.mediaStart - chunk.startTime * track.timescale;
    shiftCompositionOffsets(fragments, (zeroTicks + compositionLift(track)) / track.timescale);
  }
}
