// Audio that cannot be copied is encoded chunk by chunk on one grid of AAC frames that spans the whole file,
// so that the pieces join without a gap, an overlap or a click.
import { isAacAudio } from "../container/fourcc";
import {
  type AudioMix,
  audioMixOf,
  changesDescription,
  locatedSampleCount,
  type MovTrack,
  type ParsedMovie,
} from "../container/sampleTable";
import type { FfmpegInstance } from "../ffmpeg/FfmpegInstance";
import { aacEncodeArgs, argv, lfeOption, silentInputArgs } from "../ffmpeg/ffmpegArgs";
import { AAC_FRAME_SAMPLES, sliceAdtsFrames } from "./adts";
import { requireVideoTrack } from "./chunkSource";
import { shownSampleCount } from "./editList";
import { usualSampleDuration } from "./frameRates";
import type { ChunkPlanEntry } from "./planChunks";
import { type ChunkAudio, findChunkAudio } from "./readSamples";

const SAMPLE_RATE = 48_000;
export const AAC_FRAME_SEC = AAC_FRAME_SAMPLES / SAMPLE_RATE;
/** The AAC frame that plays at a time, where the whole file's audio is encoded in one piece. */
export const aacFrameAt = (seconds: number) => Math.floor(Number((seconds / AAC_FRAME_SEC).toFixed(6)));
/** The encoder needs this many frames on either side of those that are kept. */
const CONTEXT_FRAMES = 2;
/** The source's decoder needs some more. */
const DECODER_MARGIN_SEC = 0.1;
/** AAC-LC, HE-AAC and HE-AAC v2. */
const COPYABLE_AAC_OBJECT_TYPES = [2, 5, 29];
const OBJECT_TYPE = { mpeg4Audio: 64, mpeg2AacLc: 103 };

/** A chunk keeps frames [first, end) of the grid; without `end`, all that remain. */
export interface AacFrameWindow {
  first: number;
  end?: number;
  encodeFrom: number;
}

/** A chunk's source audio, if it has any, and the frames to make of it. */
export interface DecodedAudio {
  samples?: ChunkAudio;
  window: AacFrameWindow;
  /** When the first kept frame starts. */
  startSec: number;
  mix: AudioMix;
}

/** Whether every browser plays the track as it is. */
export function isCopyableAudio(track: MovTrack): boolean {
  const { codecFourCC, channelCount, audioObjectType = OBJECT_TYPE.mpeg4Audio, aacObjectType = 2 } = track;
  if ((codecFourCC !== "mp4a" && codecFourCC !== "aac ") || channelCount > 2) return false;
  if (changesDescription(track) || track.isAacLayoutInStream) return false;
  if (audioObjectType === OBJECT_TYPE.mpeg2AacLc) return true;
  return audioObjectType === OBJECT_TYPE.mpeg4Audio && COPYABLE_AAC_OBJECT_TYPES.includes(aacObjectType);
}

/** The same for MPEG-TS, whose players also take other AAC, and more than two channels. */
export const isCopyableToTs = (track: MovTrack | null) =>
  track !== null &&
  isAacAudio(track.codecFourCC, track.audioObjectType) &&
  !changesDescription(track) &&
  !track.isAacLayoutInStream;

/**
 * The audio of a copied segment, from the first sample that starts in it. Players place a segment by what starts first:
 * if that were a sample from before the video, they would show the video up to 23 ms late, which is another frame.
 */
export function findAudioToCopy(movie: ParsedMovie, chunk: ChunkPlanEntry): ChunkAudio | undefined {
  const { startTime, duration, sampleEnd } = chunk;
  const track = movie.audioTrack;
  if (!track?.timescale) return undefined;
  // What ends one sample later starts in the segment. Half a tick less, for one that starts together with the video.
  const delaySec = Math.max(0, usualSampleDuration(track) - 0.5) / track.timescale;
  const isLast = sampleEnd >= shownSampleCount(requireVideoTrack(movie));
  // Nothing comes before the first segment's video.
  const startDelaySec = startTime > 0 ? delaySec : 0;
  return findChunkAudio(movie, {
    startTime: startTime + startDelaySec,
    // The audio must not outlast the film.
    duration: duration + (isLast ? 0 : delaySec) - startDelaySec,
  });
}

/** `floorSec` is where the audio starts. */
export function aacFrameWindow(startSec: number, endSec: number | undefined, floorSec = 0): AacFrameWindow {
  const frameAt = (seconds: number) => Math.max(0, Math.ceil(Number((seconds / AAC_FRAME_SEC).toFixed(6))));
  const floor = frameAt(floorSec);
  const first = Math.max(frameAt(startSec), floor);
  return {
    first,
    end: endSec === undefined ? undefined : Math.max(first, frameAt(endSec)),
    encodeFrom: Math.max(floor, first - CONTEXT_FRAMES),
  };
}

/**
 * The chunk's audio, and enough around it to decode and encode its edges cleanly. `gridStartSec` moves the grid, for
 * a chunk that follows audio that was copied.
 */
export function findAudioToDecode(movie: ParsedMovie, chunk: ChunkPlanEntry, gridStartSec = 0): DecodedAudio {
  const isLast = chunk.part === undefined && chunk.sampleEnd >= locatedSampleCount(requireVideoTrack(movie));
  const onGrid = (seconds: number) => seconds - gridStartSec;
  const endSec = isLast && !chunk.padAudio ? undefined : onGrid(chunk.startTime + chunk.duration);
  const windowFrom = (floorSec?: number) => aacFrameWindow(onGrid(chunk.startTime), endSec, floorSec);

  const found = findChunkAudio(movie, widenForAudio(windowFrom(), gridStartSec), { decoded: true });
  const window = chunk.padAudio ? windowFrom() : windowFrom(found && onGrid(found.startSec));
  const startSec = gridStartSec + window.first * AAC_FRAME_SEC;
  return { samples: found, window, startSec, mix: audioMixOf(movie) };
}

/** What to read for a window: the decoder and the encoder need some audio on either side. */
function widenForAudio({ encodeFrom, end = Infinity }: AacFrameWindow, gridStartSec: number) {
  const startTime = Math.max(0, gridStartSec + encodeFrom * AAC_FRAME_SEC - DECODER_MARGIN_SEC);
  const readEnd = gridStartSec + (end + CONTEXT_FRAMES) * AAC_FRAME_SEC + DECODER_MARGIN_SEC;
  return { startTime, duration: readEnd - startTime };
}

/**
 * Encodes the window's frames from the audio in `miniMov` and writes them to `output` as an MP4.
 * Returns false when the chunk has no audio frame.
 */
export async function encodeChunkAudio(
  instance: FfmpegInstance,
  chunk: ChunkPlanEntry,
  { samples, window: { first, end, encodeFrom }, startSec, mix }: DecodedAudio,
  files: { miniMov: string; adts: string; output: string },
): Promise<boolean> {
  if (!samples && !chunk.padAudio) return false;
  const run = async (step: string, args: string[]) => {
    const exitCode = await instance.exec(args);
    if (exitCode !== 0)
      throw new Error(`FFmpeg audio ${step} failed for chunk ${chunk.index} (exit code ${exitCode})`);
  };

  const paddedFrames = (end ?? first) + CONTEXT_FRAMES - encodeFrom;
  let input = silentInputArgs(paddedFrames * AAC_FRAME_SEC);
  if (samples) {
    const encodeFromSec = startSec - (first - encodeFrom) * AAC_FRAME_SEC;
    const ahead = Math.round((encodeFromSec - samples.startSec) * SAMPLE_RATE);
    const trim = Math.max(0, ahead);
    const delay = ahead < 0 ? `adelay=${-ahead}S:all=1,` : "";
    // Padded before the trim: where the audio ends, the trim may leave nothing to pad.
    const pad = chunk.padAudio ? `apad=whole_len=${trim + paddedFrames * AAC_FRAME_SAMPLES},` : "";
    // "async" fills pauses with silence.
    const filter = `aresample=${SAMPLE_RATE}:async=1${lfeOption(mix)},${delay}${pad}atrim=start_sample=${trim},asetpts=PTS-STARTPTS`;
    input = ["-i", files.miniMov, ...argv("-map 0:a:0 -vn -af"), filter];
  }
  await run("encode", [...input, ...aacEncodeArgs(mix), "-f", "adts", files.adts]);

  // The encoder's first frame is its own priming.
  const encoded = await instance.readFile(files.adts);
  const kept = sliceAdtsFrames(encoded, 1 + first - encodeFrom, end === undefined ? null : end - first);
  if (kept.frames === 0) return false;
  await instance.writeFile(files.adts, kept.data);
  await run("wrap", ["-i", files.adts, ...argv("-c:a copy -bsf:a aac_adtstoasc -f mp4"), files.output]);
  return true;
}
