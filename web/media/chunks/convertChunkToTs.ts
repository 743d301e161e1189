import { withTimeout } from "../../lib/withTimeout";
import { isAacAudio } from "../container/fourcc";
import { decodeTime, type MovTrack } from "../container/sampleTable";
import type { Bytes } from "../container/sourceFile";
import { poolInstanceLogs } from "../ffmpeg/FFmpegPool";
import type { FfmpegInstance } from "../ffmpeg/FfmpegInstance";
import { type EncodeOptions, FfmpegManager } from "../ffmpeg/FfmpegManager";
import {
  aacOrCopyArgs,
  argv,
  bitstreamFilterArgs,
  fillAudioArgs,
  padGraphArgs,
  silentInputArgs,
  transcodeAudioArgs,
  VIDEO_ENCODE_ARGS,
  videoFilterArgs,
} from "../ffmpeg/ffmpegArgs";
import { buildMiniMov, compositionLift } from "./buildMiniMov";
import { type ChunkSource, type ConvertMode, requireVideoTrack } from "./chunkSource";
import { chunkVideoFilter, outputFrames } from "./chunkVideoFilter";
import { editListInfo } from "./editList";
import { outputFpsArgs } from "./frameRates";
import { firstVideoPts, shiftTsTimestamps } from "./mpegTs";
import { type ChunkPlanEntry, reportUncopyableEdit } from "./planChunks";
import { prerollSpan } from "./preroll";
import { findChunkAudio, readChunkSamples } from "./readSamples";

/** 12 MiB per segment, less a margin for the encoder's overshoot. */
const SEGMENT_BUDGET_BITS = ((12 * 1024 ** 2) / 1.25) * 8;

export interface ChunkTsOptions {
  /** A manager, or an instance acquired from a pool. */
  ffmpeg: FfmpegManager | FfmpegInstance;
  mode: ConvertMode;
  /** The chunk's share of the whole file's audio, as ADTS. Only a remux on a manager uses it. */
  preEncodedAudio?: Uint8Array;
  /** Applied to a remux only. */
  bitstreamFilters?: readonly string[];
  /** How long a transcode holds the last frame. */
  tailPadSec?: number;
}

export interface ChunkTsResult {
  tsData: Bytes;
  miniMovSize: number;
  tsSize: number;
  durationMs: number;
}

interface Conversion extends EncodeOptions, Omit<ChunkTsOptions, "ffmpeg"> {
  copyAudio: boolean;
  hasAudio: boolean;
  /** The length to which a transcode fills the audio up with silence; 0 for none. */
  padAudioToSec: number;
}

/** Turns one chunk into an MPEG-TS segment that lies at its place on the file's timeline. */
export async function convertChunkToTs(
  source: ChunkSource,
  chunk: ChunkPlanEntry,
  { ffmpeg, ...options }: ChunkTsOptions,
): Promise<ChunkTsResult> {
  const startedAt = performance.now();
  const { file, movie } = source;
  const { sampleStart, sampleEnd } = chunk;
  const track = requireVideoTrack(movie);
  const isRemux = options.mode === "remux";
  if (isRemux) reportUncopyableEdit(chunk);
  const usesPreEncoded =
    isRemux && ffmpeg instanceof FfmpegManager && Boolean(options.preEncodedAudio?.length);

  const audio = usesPreEncoded ? undefined : findChunkAudio(movie, chunk);
  const preroll = isRemux ? undefined : decodablePreroll(track, chunk);
  const video = { track, sampleStart: preroll?.sampleStart ?? sampleStart, sampleEnd };
  const samples = await readChunkSamples(file, video, audio);
  const miniMov = buildMiniMov(source, samples.video, samples.audio);
  const conversion: Conversion = {
    ...options,
    preEncodedAudio: usesPreEncoded ? options.preEncodedAudio : undefined,
    copyAudio:
      !chunk.padAudio && isAacAudio(movie.audioTrack?.codecFourCC, movie.audioTrack?.audioObjectType),
    padAudioToSec: chunk.padAudio ? chunk.duration : 0,
    hasAudio: audio !== undefined,
    fpsArgs: outputFpsArgs(track),
    rateArgs: segmentRateCapArgs(chunk.duration),
    videoFilter: (preroll?.filter ?? "") + chunkVideoFilter(track, chunk),
  };
  const converting =
    ffmpeg instanceof FfmpegManager
      ? convertChunkOnManager(ffmpeg, miniMov, chunk, conversion)
      : convertChunkOnInstance(ffmpeg, miniMov, chunk, conversion);
  const converted = await withTimeout(converting, chunkTimeoutMs(chunk.duration), () => {
    // A pooled instance is ended by its pool, when the caller releases it as failed.
    if (ffmpeg instanceof FfmpegManager) ffmpeg.terminate();
    return hangError(chunk, conversion, ffmpeg);
  });

  // Copied video keeps the delay of its B-frames, so everything else is delayed as much.
  const { videoEditSec, hiddenVideoSec } = editListInfo(movie);
  const leadInSec = Math.max(0, videoEditSec - hiddenVideoSec + compositionLift(track) / track.timescale);
  const { first, frameSec } = outputFrames(track, chunk);
  const videoShiftSec = isRemux
    ? decodeTime(track, sampleStart) / track.timescale
    : first * frameSec + leadInSec;
  // FFmpeg itself lines audio from a second input up with the first frame.
  const audioShiftSec = usesPreEncoded ? chunk.startTime : (audio?.startSec ?? chunk.startTime) + leadInSec;
  const tsData = shiftTsTimestamps(converted, videoShiftSec, audioShiftSec);
  return {
    tsData,
    miniMovSize: miniMov.length,
    tsSize: tsData.length,
    durationMs: Math.round(performance.now() - startedAt),
  };
}

/** Where to decode from when the chunk starts inside an open GOP, and the filter that drops what comes before it. */
function decodablePreroll(track: MovTrack, chunk: ChunkPlanEntry) {
  const sampleStart = chunk.prerollSampleStart;
  const span = sampleStart === undefined ? undefined : prerollSpan(track, sampleStart, chunk);
  return span && { sampleStart, filter: `setpts=PTS-STARTPTS,trim=start=${span.trimSec.toFixed(6)},` };
}

/** Caps the encoder's rate so that a segment of `seconds` stays within a channel's size limit. */
export function segmentRateCapArgs(seconds: number): string[] {
  if (!Number.isFinite(seconds) || seconds <= 0) return [];
  const maxrate = Math.max(1, Math.floor(SEGMENT_BUDGET_BITS / seconds / 1_000_000));
  return ["-maxrate", `${maxrate}M`, "-bufsize", `${Math.max(1, Math.floor(maxrate / 2))}M`];
}

export const chunkTimeoutMs = (seconds: number) => Math.max(120_000, (seconds || 0) * 60_000);

function convertChunkOnManager(
  manager: FfmpegManager,
  miniMov: Bytes,
  chunk: ChunkPlanEntry,
  conversion: Conversion,
): Promise<Bytes> {
  const { mode, preEncodedAudio, copyAudio, bitstreamFilters, tailPadSec = 0 } = conversion;
  if (preEncodedAudio) return manager.remuxVideoAndAacToTs(miniMov, preEncodedAudio, bitstreamFilters);
  if (mode === "remux") return manager.remuxToTs(miniMov, copyAudio, bitstreamFilters);
  if (tailPadSec > 0 || chunk.padAudio)
    return convertChunkOnInstance(manager.instance, miniMov, chunk, conversion);
  return manager.transcodeToTs(miniMov, conversion);
}

async function convertChunkOnInstance(
  instance: FfmpegInstance,
  miniMov: Bytes,
  { index, duration }: ChunkPlanEntry,
  conversion: Conversion,
): Promise<Bytes> {
  const { mode } = conversion;
  const [input, output] = [`chunk_${index}.mov`, `segment_${index}.ts`];
  try {
    await instance.writeFile(input, miniMov);
    const args = mode === "remux" ? remuxArgs(conversion) : transcodeArgs(conversion, duration);
    const exitCode = await instance.exec(["-fflags", "+genpts", "-i", input, ...args, output]);
    if (exitCode !== 0) throw new Error(`FFmpeg ${mode} failed for chunk ${index} (exit ${exitCode})`);
    const bytes = await instance.readFile(output);
    if (bytes.length === 0) throw new Error(`FFmpeg ${mode} produced empty output for chunk ${index}`);
    if (firstVideoPts(bytes) === undefined) {
      throw new Error(
        `FFmpeg ${mode} produced a frameless ${bytes.length}-byte segment for chunk ${index} (no video PES)`,
      );
    }
    return bytes;
  } finally {
    await instance.deleteFiles(input, output);
  }
}

function remuxArgs({ bitstreamFilters, copyAudio }: Conversion): string[] {
  return [
    ...["-c:v", "copy", ...bitstreamFilterArgs(bitstreamFilters)],
    ...aacOrCopyArgs(copyAudio),
    ...argv("-f mpegts -mpegts_copyts 1"),
  ];
}

function transcodeArgs(conversion: Conversion, chunkSec: number): string[] {
  const { tailPadSec = 0, hasAudio, copyAudio, videoFilter, fpsArgs = [], rateArgs = [] } = conversion;
  const isPadded = tailPadSec > 0;
  const { padAudioToSec } = conversion;
  const needsSilence = !hasAudio && (isPadded || padAudioToSec > 0);
  return [
    ...(needsSilence ? silentInputArgs(chunkSec) : []),
    ...(isPadded
      ? padGraphArgs(tailPadSec, hasAudio ? "0:a:0" : "1:a", videoFilter, padAudioToSec)
      : [...videoFilterArgs(videoFilter), ...fillAudioArgs(padAudioToSec)]),
    ...VIDEO_ENCODE_ARGS,
    ...fpsArgs,
    ...rateArgs,
    ...transcodeAudioArgs(copyAudio, isPadded),
    // Every input ends by itself, and "-shortest" would cut the video where the audio ends.
    ...argv("-f mpegts"),
  ];
}

function hangError(
  { index, duration }: ChunkPlanEntry,
  { mode, tailPadSec = 0 }: Conversion,
  ffmpeg: ChunkTsOptions["ffmpeg"],
): Error {
  const pad = tailPadSec > 0 ? `, +${tailPadSec}s tail pad` : "";
  const limitSec = Math.round(chunkTimeoutMs(duration) / 1000);
  const lastOutput =
    ffmpeg instanceof FfmpegManager
      ? ""
      : `\nLast ffmpeg output:\n${poolInstanceLogs(ffmpeg).slice(-12).join("\n")}`;
  return new Error(
    `Chunk ${index} (${mode}, ${duration.toFixed(2)}s${pad}) timed out after ${limitSec}s inside ffmpeg — it produced no exit code, so this is a hang rather than a failure.${lastOutput}`,
  );
}
