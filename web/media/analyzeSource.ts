import type { SourceMediaDescriptor } from "../stores/sourceMedia";
import { maxGopBytes, S3_CHUNK_SECONDS, S3_MAX_GOP_BYTES } from "./chunks/chunkSizes";
import { type ChunkSource, type ConvertMode, openChunkSource, requireVideoTrack } from "./chunks/chunkSource";
import { colourPatchArgs } from "./chunks/colourPatch";
import { hlsOutputFps, vuiTimingPatchArgs } from "./chunks/frameRates";
import {
  type HevcRandomAccessScan,
  hasOpenGopProblem,
  scanHevcRandomAccess,
} from "./chunks/hevcRandomAccess";
import {
  assertTranscodable,
  checkMediaPackageIngest,
  dolbyVisionColourWarning,
  isNearConstantFrameRate,
  isSpsVuiFixable,
  UnsupportedCodecError,
} from "./chunks/ingestVerdict";
import { findObstacleToCopy } from "./chunks/obstacleToCopy";
import { type ChunkPlanEntry, planChunks } from "./chunks/planChunks";
import { assignPreroll, closedGopKeyframes } from "./chunks/preroll";
import { checkBoxes, checkMatroskaSize, checkMovie } from "./container/checkMovie";
import { describeSourceMedia } from "./container/describeSourceMedia";
import { isEbmlMagic } from "./container/ebml";
import { type MatroskaProbe, mergeMatroskaMedia, probeMatroskaFile } from "./container/probeMatroskaFile";
import { channelMix, type MovTrack } from "./container/sampleTable";
import { scanTopLevelAtoms, type TopLevelAtom } from "./container/scanTopLevelAtoms";
import {
  isUnreadableFile,
  toSourceAnalysisError,
  UNSUPPORTED_FORMAT_TEXT,
  UnsupportedFormatError,
} from "./container/sourceAnalysisError";
import { readRange, type SourceFile } from "./container/sourceFile";
import { FFmpegPool, pickPoolSize } from "./ffmpeg/FFmpegPool";
import { FFMPEG_CONFIG } from "./ffmpeg/FfmpegInstance";
import {
  asMp4File,
  fragmentedTooLarge,
  MAX_WHOLE_FILE_REWRAP_BYTES,
  matroskaTooLarge,
  remuxFragmentedMp4,
  rewrapMatroskaToMp4,
} from "./ffmpeg/rewrap";
import { FfmpegUnavailableError } from "./ffmpeg/sharedFfmpeg";

/** A frame that stays longer than this is a still, not a dropped frame or two. */
const STILL_SEC = 0.5;
const LOST_ALPHA_TEXT =
  "The transparency of a WebM file is lost when it's buffered. Export it as ProRes 4444, or on black.";

export interface SourceAnalysis {
  /** Its file is a new MP4 when the given one was Matroska or fragmented. */
  source: ChunkSource;
  convertMode: ConvertMode;
  /** The bitstream filters for every chunk of a remux. */
  vuiPatchArgs: string[];
  /** For the user; the file can be buffered all the same. */
  warning?: string;
  sourceMedia: SourceMediaDescriptor;
  /** In seconds: where the last chunk ends. */
  duration: number;
  targetChunkDuration: number;
  outputFrameRate?: number;
  /** Never empty. */
  chunks: ChunkPlanEntry[];
}

export interface AnalyzeOptions {
  drmEnabled?: boolean;
  /** Also ends a rewrap that runs. */
  signal?: AbortSignal;
}

interface Conversion extends Pick<SourceAnalysis, "convertMode" | "vuiPatchArgs"> {
  /** The only samples at which a remux may cut, when those are not all keyframes. */
  cuts?: number[];
  randomAccess?: HevcRandomAccessScan;
}

/**
 * Decides how a local file becomes fragmented-MP4 segments, and plans its chunks. A regular MP4 or MOV is never
 * read whole. Rejects with `SourceAnalysisError` or `UnsupportedCodecError`; with `FfmpegUnavailableError` when
 * another try may help; or with the signal's reason.
 */
export async function analyzeSource(file: SourceFile, options: AnalyzeOptions = {}): Promise<SourceAnalysis> {
  try {
    return await analyze(file, options);
  } catch (error) {
    options.signal?.throwIfAborted();
    throw reasonOf(error);
  }
}

/** Rejects as `analyzeSource` would, if the file's headers and tables tell that it will. Reads no media. */
export async function checkSource(file: SourceFile): Promise<void> {
  try {
    if (!(await checkMatroska(file))) await openMp4(file);
  } catch (error) {
    throw reasonOf(error);
  }
}

function reasonOf(error: unknown): unknown {
  const isAboutFile = !(
    error instanceof UnsupportedCodecError ||
    error instanceof FfmpegUnavailableError ||
    isUnreadableFile(error)
  );
  return isAboutFile ? toSourceAnalysisError(error) : error;
}

/** A transcode gets a pool, which starts loading and which the caller must destroy. A remux needs none. */
export function createConversionPool({ source, convertMode }: SourceAnalysis): FFmpegPool | undefined {
  const { codecFourCC, width = 0, height = 0 } = requireVideoTrack(source.movie);
  const fourcc = codecFourCC || "none";
  if (convertMode === "remux") {
    logCodecCheck(`${fourcc} — mode:remux`);
    return undefined;
  }
  const pool = new FFmpegPool(pickPoolSize(width, height, "s3"), FFMPEG_CONFIG);
  logCodecCheck(
    `${fourcc} — mode:transcode, pool=${pool.size} (cores=${globalThis.navigator?.hardwareConcurrency})`,
  );
  pool.prewarm().catch((error: unknown) => console.warn("[ffmpeg-pool] prewarm failed:", error));
  return pool;
}

async function analyze(
  input: SourceFile,
  { drmEnabled = false, signal }: AnalyzeOptions,
): Promise<SourceAnalysis> {
  const matroska = await rewrapMatroskaUpload(input, signal);
  const { source, mdat } = await openRegularMp4(matroska?.file ?? input, signal);
  const { movie } = source;
  const track = requireVideoTrack(movie);
  const warning = matroska?.probe?.hasAlpha ? LOST_ALPHA_TEXT : dolbyVisionColourWarning(track);
  if (warning) logCodecCheck(warning);

  const { convertMode, vuiPatchArgs, cuts, randomAccess } = await chooseConversion(source, drmEnabled);
  const chunks = planChunks(movie, S3_CHUNK_SECONDS, mdat, cuts);
  const last = chunks.at(-1);
  if (!last) {
    throw new Error(
      "No segments could be planned — the video may have an empty sample table or unsupported structure.",
    );
  }
  if (convertMode === "transcode") {
    const closedKeyframes = randomAccess?.idrSampleIndices ?? closedGopKeyframes(track);
    assignPreroll(chunks, track.keyframeSamples, closedKeyframes, track.stsz);
  }

  const duration = last.startTime + last.duration;
  const described = describeSourceMedia({
    parsed: movie,
    fileName: input.name,
    fileSize: input.size,
    duration,
  });
  return {
    source,
    convertMode,
    vuiPatchArgs,
    warning,
    sourceMedia: matroska ? mergeMatroskaMedia(described, matroska.probe) : described,
    duration,
    targetChunkDuration: S3_CHUNK_SECONDS,
    outputFrameRate: hlsOutputFps(track, convertMode),
    chunks,
  };
}

/** Whether it is WebM or Matroska. */
async function checkMatroska(file: SourceFile): Promise<boolean> {
  if (!isEbmlMagic(await readRange(file, 0, 4))) return false;
  if (file.size > MAX_WHOLE_FILE_REWRAP_BYTES) throw matroskaTooLarge(file);
  await checkMatroskaSize(file);
  return true;
}

/** Returns undefined for a file that is not WebM or Matroska. */
async function rewrapMatroskaUpload(
  file: SourceFile,
  signal?: AbortSignal,
): Promise<{ file: File; probe: MatroskaProbe | null } | undefined> {
  if (!(await checkMatroska(file))) return undefined;
  const probe = await probeMatroskaFile(file);
  signal?.throwIfAborted();
  const audio = probe?.sourceAudioCodec ?? (probe?.hasAudioTrack === false ? "no audio" : "?");
  const contents = `${mebibytes(file)} MB, ${probe?.sourceVideoCodec ?? "?"} + ${audio}`;
  console.info(
    `[chunked-transmux] ${probe?.sourceContainer ?? "matroska"} detected (${contents}) — rewrapping to MP4`,
  );
  const mix = probe?.hasPcm ? channelMix(probe.sourceAudioChannels, true) : undefined;
  const rewrapped = await rewrapMatroskaToMp4(file, probe?.sourceAudioCodec, signal, mix);
  return { file: asMp4File(rewrapped, file.name), probe };
}

interface OpenedMp4 {
  source: ChunkSource;
  mdat: TopLevelAtom;
  isFragmented: boolean;
}

async function openMp4(file: SourceFile, signal?: AbortSignal, isRemuxed = false): Promise<OpenedMp4> {
  const scan = await scanTopLevelAtoms(file);
  signal?.throwIfAborted();
  checkBoxes(file, scan);
  const { ftyp, moov, mdat, isFragmented } = scan;
  if (!ftyp || !moov || !mdat) {
    const found = `ftyp ${ftyp !== null}, moov ${moov !== null}, mdat ${mdat !== null}`;
    throw new UnsupportedFormatError(
      UNSUPPORTED_FORMAT_TEXT,
      isRemuxed ? "Remuxed MP4 is invalid" : `Invalid MP4 (${found})`,
    );
  }
  const source = await openChunkSource(file, { ftyp, moov });
  checkMovie(file, source.movie, { isFragmented });
  // Only what FFmpeg can decode is ever copied.
  assertTranscodable(requireVideoTrack(source.movie));
  if (isFragmented && file.size > MAX_WHOLE_FILE_REWRAP_BYTES) throw fragmentedTooLarge(file);
  return { source, mdat, isFragmented };
}

async function openRegularMp4(file: SourceFile, signal?: AbortSignal): Promise<OpenedMp4> {
  const given = await openMp4(file, signal);
  if (!given.isFragmented) return given;
  console.info(
    `[chunked-transmux] fragmented MP4 detected (${mebibytes(file)} MB) — remuxing to regular MP4`,
  );
  return openMp4(asMp4File(await remuxFragmentedMp4(file, signal), file.name), signal, true);
}

/** The video is copied unless something forbids it. */
async function chooseConversion(source: ChunkSource, drmEnabled: boolean): Promise<Conversion> {
  const track = requireVideoTrack(source.movie);
  const vuiPatchArgs = patchForCopy(track);
  if (!vuiPatchArgs) return { convertMode: "transcode", vuiPatchArgs: [] };

  const randomAccess = await scanHevcRandomAccess(source.file, track);
  let cuts: number[] | undefined;
  if (randomAccess && hasOpenGopProblem(randomAccess)) {
    const { maxIdrGapSec, openCount, idrCount, idrSampleIndices } = randomAccess;
    // An empty list would allow a cut at every sample.
    cuts = idrCount > 0 ? idrSampleIndices : [0];
    logCodecCheck(
      `HEVC open-GOP source (max IDR gap ${maxIdrGapSec.toFixed(1)}s, ${openCount} open RAPs, ${idrCount} IDRs) — remuxing with IDR-only segment cuts to keep HDR`,
    );
  }

  const obstacle = obstacleToFragments(track, cuts, drmEnabled) ?? (await findObstacleToCopy(source));
  if (!obstacle)
    return { convertMode: "remux", vuiPatchArgs: [...vuiPatchArgs, ...colourPatchArgs(track)], cuts };
  logCodecCheck(obstacle);
  return { convertMode: "transcode", vuiPatchArgs: [], randomAccess };
}

/** The bitstream filters with which the codec and frame rate allow a copy; undefined when they do not. */
function patchForCopy(track: MovTrack): string[] | undefined {
  const fourcc = track.codecFourCC;
  const verdict = checkMediaPackageIngest(track, { requireChroma420: false });
  if (verdict.ok) return [];
  if (isSpsVuiFixable(verdict)) {
    const args = vuiTimingPatchArgs(track);
    logCodecCheck(
      `${fourcc} lacks SPS VUI timing — patching it in (${args.join(",")}) and remuxing instead of re-encoding`,
    );
    return args;
  }
  if (!isNearConstantFrameRate(track)) return undefined;
  logCodecCheck(`${fourcc} flagged VFR but is near-CFR (sub-frame jitter) — keeping remux`);
  return [];
}

/** What only speaks against a copy into fragmented MP4. */
function obstacleToFragments(
  track: MovTrack,
  cuts: number[] | undefined,
  drmEnabled: boolean,
): string | undefined {
  const peakBytes = cuts ? maxGopBytes(track, cuts) : 0;
  if (peakBytes > S3_MAX_GOP_BYTES) {
    return `IDR-aligned segments would reach ${(peakBytes / 1e6).toFixed(1)} MB (cap ${S3_MAX_GOP_BYTES / 1e6} MB) — re-encoding so the encoder emits its own keyframes`;
  }
  if (drmEnabled && track.codecFourCC !== "avc1") {
    return `${track.codecFourCC} with DRM on — re-encoding to H.264 avc1 (the DRM encrypt step only supports avc1)`;
  }
  // Reordering gives a still's duration to another frame, and browsers then show that one after a seek.
  if (track.ctts && track.stts.slice(0, -1).some(({ duration }) => duration > STILL_SEC * track.timescale)) {
    return "the video has stills among B-frames — re-encoding so that a seek shows the right frame";
  }
  return undefined;
}

const logCodecCheck = (message: string) => console.info(`[codec-check] ${message}`);

const mebibytes = (file: SourceFile) => (file.size / 1024 ** 2).toFixed(1);
