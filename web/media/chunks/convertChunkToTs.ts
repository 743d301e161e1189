import { type AudioMix, audioMixOf, compositionTimes, decodeTime, earliest } from "../container/sampleTable";
import { failedEncode } from "../container/sourceAnalysisError";
import type { Bytes } from "../container/sourceFile";
import { poolInstanceLogs } from "../ffmpeg/FFmpegPool";
import type { FfmpegInstance } from "../ffmpeg/FfmpegInstance";
import { type EncodeOptions, FfmpegManager, segmentEncodeArgs } from "../ffmpeg/FfmpegManager";
import { aacOrCopyArgs, annexBFilters, argv, bitstreamFilterArgs } from "../ffmpeg/ffmpegArgs";
import { withWorkTimeout } from "../ffmpeg/withWorkTimeout";
import { buildMiniMov, compositionLift } from "./buildMiniMov";
import {
  AAC_FRAME_SEC,
  aacFrameAt,
  type DecodedAudio,
  encodeChunkAudio,
  findAudioToDecode,
  isCopyableToTs,
} from "./chunkAudio";
import { type ChunkSource, type ConvertMode, checkVersion, requireVideoTrack } from "./chunkSource";
import { chunkDecodeArgs, chunkVideoFilter, decodeFrom, outputFrames } from "./chunkVideoFilter";
import { outputFpsArgs } from "./frameRates";
import { firstVideoPts, shiftTsTimestamps } from "./mpegTs";
import { type ChunkPlanEntry, reportUncopyableEdit } from "./planChunks";
import { findChunkAudio, readChunkSamples } from "./readSamples";

/** 12 MiB per segment, less a margin for the encoder's overshoot. */
const SEGMENT_BUDGET_BITS = ((12 * 1024 ** 2) / 1.25) * 8;

export interface ChunkTsOptions {
  /** A manager, or an instance acquired from a pool. */
  ffmpeg: FfmpegManager | FfmpegInstance;
  mode: ConvertMode;
  /** The file's audio as ADTS, from `aacFrameAt` the chunk's start on. Only a remux on a manager uses it. */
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
  mix: AudioMix;
  /** The audio of a transcode, where it can't be copied. */
  decoded?: DecodedAudio;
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

  const { tailPadSec = 0 } = options;
  const copyAudio = !chunk.padAudio && isCopyableToTs(movie.audioTrack);
  const encodesAudio = !isRemux && movie.audioTrack !== null && (!copyAudio || tailPadSec > 0);
  const copied = usesPreEncoded ? undefined : findChunkAudio(movie, chunk);
  // Where the audio of earlier chunks was copied, the encoded audio must start where the copy ends.
  const heardFromSec = (copyAudio && copied?.startSec) || chunk.startTime;
  const heard: ChunkPlanEntry = {
    ...chunk,
    startTime: heardFromSec,
    duration: chunk.startTime + chunk.duration + tailPadSec - heardFromSec,
    padAudio: true,
  };
  const decoded = encodesAudio
    ? findAudioToDecode(movie, heard, copyAudio ? heardFromSec % AAC_FRAME_SEC : 0)
    : undefined;
  const audio = decoded ? decoded.samples : copied;
  const video = { track, sampleStart: isRemux ? sampleStart : decodeFrom(chunk), sampleEnd };
  const samples = await readChunkSamples(file, video, audio);
  await checkVersion(source);
  const miniMov = buildMiniMov(source, samples.video, samples.audio);
  const conversion: Conversion = {
    ...options,
    preEncodedAudio: usesPreEncoded ? options.preEncodedAudio : undefined,
    // FFmpeg itself repeats the parameter sets only before IDR frames, and a chunk can start on another keyframe.
    bitstreamFilters: annexBFilters(track.codecFourCC, options.bitstreamFilters),
    copyAudio,
    hasAudio: movie.audioTrack !== null,
    mix: audioMixOf(movie),
    decoded,
    decodeArgs: isRemux ? [] : chunkDecodeArgs(track),
    fpsArgs: outputFpsArgs(track),
    rateArgs: segmentRateCapArgs(chunk.duration),
    videoFilter: chunkVideoFilter(track, chunk, options.tailPadSec),
  };
  const converting =
    ffmpeg instanceof FfmpegManager
      ? convertChunkOnManager(ffmpeg, miniMov, chunk, conversion)
      : convertChunkOnInstance(ffmpeg, miniMov, chunk, conversion);
  const converted = await withWorkTimeout(converting, chunkTimeoutMs(chunk.duration), () => {
    // A pooled instance is ended by its pool, when the caller releases it as failed.
    if (ffmpeg instanceof FfmpegManager) ffmpeg.terminate();
    return hangError(chunk, conversion, ffmpeg);
  });

  // Copied video keeps the delay of its B-frames, so everything else is delayed as much.
  const leadInSec = (earliest(compositionTimes(track)) + compositionLift(track)) / track.timescale;
  const { first, frameSec } = outputFrames(track, chunk);
  const videoShiftSec = isRemux
    ? decodeTime(track, sampleStart) / track.timescale
    : first * frameSec + leadInSec;
  // FFmpeg itself lines audio from a second input up with the first frame.
  const audioStartSec = (decoded ?? audio)?.startSec ?? chunk.startTime;
  const audioShiftSec = usesPreEncoded
    ? aacFrameAt(chunk.startTime) * AAC_FRAME_SEC
    : audioStartSec + leadInSec;
  const tsData = shiftTsTimestamps(converted, videoShiftSec, audioShiftSec);
  return {
    tsData,
    miniMovSize: miniMov.length,
    tsSize: tsData.length,
    durationMs: Math.round(performance.now() - startedAt),
  };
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
  const { mode, preEncodedAudio, copyAudio, mix, bitstreamFilters, tailPadSec = 0, decoded } = conversion;
  if (preEncodedAudio) return manager.remuxVideoAndAacToTs(miniMov, preEncodedAudio, bitstreamFilters);
  if (mode === "remux") return manager.remuxToTs(miniMov, copyAudio, bitstreamFilters, mix);
  if (tailPadSec > 0 || decoded) return convertChunkOnInstance(manager.instance, miniMov, chunk, conversion);
  return manager.transcodeToTs(miniMov, conversion);
}

async function convertChunkOnInstance(
  instance: FfmpegInstance,
  miniMov: Bytes,
  chunk: ChunkPlanEntry,
  conversion: Conversion,
): Promise<Bytes> {
  const { index } = chunk;
  const { mode, decodeArgs = [], decoded } = conversion;
  const [input, output] = [`chunk_${index}.mov`, `segment_${index}.ts`];
  const audio = { miniMov: input, adts: `audio_${index}.aac`, output: `audio_${index}.m4a` };
  try {
    await instance.writeFile(input, miniMov);
    if (decoded) await encodeChunkAudio(instance, { ...chunk, padAudio: true }, decoded, audio);
    const exitCode = await instance.exec([
      ...[...decodeArgs, "-fflags", "+genpts", "-i", input],
      ...(decoded ? ["-i", audio.output, ...argv("-map 0:v:0 -map 1:a:0")] : []),
      // Every input ends by itself, and "-shortest" would cut the video where the audio ends.
      ...(mode === "remux" ? remuxArgs(conversion) : segmentEncodeArgs(conversion, conversion.hasAudio)),
      output,
    ]);
    if (exitCode !== 0) {
      const failure = `FFmpeg ${mode} failed for chunk ${index} (exit ${exitCode})`;
      throw mode === "transcode" ? failedEncode(failure) : new Error(failure);
    }
    const bytes = await instance.readFile(output);
    if (bytes.length === 0) throw new Error(`FFmpeg ${mode} produced empty output for chunk ${index}`);
    if (firstVideoPts(bytes) === undefined) {
      throw new Error(
        `FFmpeg ${mode} produced a frameless ${bytes.length}-byte segment for chunk ${index} (no video PES)`,
      );
    }
    return bytes;
  } finally {
    await instance.deleteFiles(input, output, audio.adts, audio.output);
  }
}

function remuxArgs({ bitstreamFilters, copyAudio, mix }: Conversion): string[] {
  return [
    ...["-c:v", "copy", ...bitstreamFilterArgs(bitstreamFilters)],
    ...aacOrCopyArgs(copyAudio, mix),
    ...argv("-f mpegts -mpegts_copyts 1"),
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
