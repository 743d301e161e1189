// Turns files that have no sample table into regular MP4s. Both rewraps hold the whole file in memory.
import type { AudioMix } from "../container/sampleTable";
import { UnsupportedFormatError } from "../container/sourceAnalysisError";
import { type ByteSource, type Bytes, readRange } from "../container/sourceFile";
import { type FfmpegInstance, uniqueStem } from "./FfmpegInstance";
import { argv, fragmentedRemuxArgs } from "./ffmpegArgs";
import { withFfmpegTimeout, withSharedFfmpeg } from "./sharedFfmpeg";

export const MAX_WHOLE_FILE_REWRAP_BYTES = 1024 ** 3;
const STEP_TIMEOUT_MS = 120_000;

export class FfmpegExitError extends Error {
  constructor(readonly exitCode: number) {
    super(`ffmpeg exited with ${exitCode}`);
  }
}

export async function remuxFragmentedMp4(file: ByteSource, signal?: AbortSignal): Promise<Bytes> {
  if (file.size > MAX_WHOLE_FILE_REWRAP_BYTES) throw fragmentedTooLarge(file);
  return rewrapWholeFile(file, "fmp4", "mp4", fragmentedRemuxArgs, signal).catch(
    onExitFailWith("Failed to remux fragmented MP4"),
  );
}

export const fragmentedTooLarge = (file: ByteSource) =>
  new UnsupportedFormatError(
    `Fragmented MP4s over 1 GB aren't supported yet (${gibibytes(file)} GB). Re-export as a non-fragmented MP4.`,
  );

export const matroskaTooLarge = (file: ByteSource) =>
  new UnsupportedFormatError(
    `WebM files over 1 GB can't be buffered yet (${gibibytes(file)} GB). Export it as MP4 and try again.`,
    `matroska rewrap: ${(file.size / 1024 ** 2).toFixed(1)} MB over the ${MAX_WHOLE_FILE_REWRAP_BYTES} byte cap`,
  );

/** Copies the video, and the audio too where MP4 can hold it. */
export async function rewrapMatroskaToMp4(
  file: ByteSource,
  sourceAudioCodec?: string,
  signal?: AbortSignal,
  /** For audio that MP4 can't hold. */
  mix?: AudioMix,
): Promise<Bytes> {
  if (file.size > MAX_WHOLE_FILE_REWRAP_BYTES) throw matroskaTooLarge(file);
  const encoded = `-c:a aac -b:a 192k${mix === "everyChannel" ? " -ac 2 -lfe_mix_level 1" : ""}`;
  const attempt = (audioMode: "copy" | "aac") =>
    rewrapWholeFile(
      file,
      "mkv",
      "mkv",
      (input, output) => matroskaRewrapArgs(input, output, audioMode === "copy" ? "-c:a copy" : encoded),
      signal,
    );

  if (sourceAudioCodec !== "vorbis") {
    try {
      return await attempt("copy");
    } catch (error) {
      if (!(error instanceof FfmpegExitError)) throw error;
      console.warn("[chunked-transmux] audio copy refused by the MP4 muxer — encoding it to AAC");
    }
  }
  return attempt("aac").catch(onExitFailWith("Failed to rewrap WebM to MP4"));
}

/** Gives a rewrap's result the name of the file it was made from. */
export const asMp4File = (bytes: Bytes, name: string) => new File([bytes], name, { type: "video/mp4" });

const gibibytes = (file: ByteSource) => (file.size / 1024 ** 3).toFixed(1);

const onExitFailWith = (message: string) => (error: unknown) => {
  throw error instanceof FfmpegExitError ? new Error(message, { cause: error }) : error;
};

/**
 * Matroska needn't say how long the last frame stays, and FFmpeg then takes 0 or some milliseconds. MP4's edit list would
 * hide the frame, so it gets the average duration at least. Those of all others follow from their times.
 */
const LAST_FRAME_ARGS = ["-bsf:v", "setts=pts=PTS:dts=DTS:duration=max(DURATION\\,(PTS-STARTPTS)/(N+1))"];

function matroskaRewrapArgs(input: string, output: string, audio: string): string[] {
  const streams = argv(`-map 0:v:0 -map 0:a:0? -c:v copy ${audio}`);
  return ["-i", input, ...streams, ...LAST_FRAME_ARGS, ...argv("-movflags faststart"), output];
}

function rewrapWholeFile(
  file: ByteSource,
  tag: string,
  extension: string,
  buildArgs: (input: string, output: string) => string[],
  signal?: AbortSignal,
): Promise<Bytes> {
  const stem = uniqueStem(tag);
  const [input, output] = [`${stem}.${extension}`, `${stem}.out.mp4`];
  const rewrap = async (instance: FfmpegInstance) => {
    const limit = { timeoutMs: STEP_TIMEOUT_MS, instance };
    const bytes = await readRange(file, 0, file.size);
    await withFfmpegTimeout(instance.writeFile(input, bytes, { transfer: true }), `${tag}-write`, limit);
    try {
      const exitCode = await withFfmpegTimeout(
        instance.exec(buildArgs(input, output)),
        `${tag}-remux`,
        limit,
      );
      if (exitCode !== 0) throw new FfmpegExitError(exitCode);
      return await withFfmpegTimeout(instance.readFile(output), `${tag}-read`, limit);
    } finally {
      await instance.deleteFiles(input, output);
    }
  };
  return withSharedFfmpeg(rewrap, { signal, needsMuchMemory: true });
}
