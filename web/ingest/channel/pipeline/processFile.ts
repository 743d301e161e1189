import {
  maxGopBytes,
  peakWindowBytes,
  SEGMENT_BYTE_TARGET,
  TRANSCODE_SIZE_RATIO,
} from "../../../media/chunks/chunkSizes";
import {
  type ChunkSource,
  type ConvertMode,
  openChunkSource,
  requireVideoTrack,
} from "../../../media/chunks/chunkSource";
import { colourPatchArgs } from "../../../media/chunks/colourPatch";
import { editListInfo, shownSampleCount } from "../../../media/chunks/editList";
import { vuiTimingPatchArgs } from "../../../media/chunks/frameRates";
import { hasOpenGopProblem, scanHevcRandomAccess } from "../../../media/chunks/hevcRandomAccess";
import {
  assertTranscodable,
  checkMediaPackageIngest,
  dolbyVisionColourWarning,
  ingestVerdictReason,
  isNearCfrFixable,
  isSpsVuiFixable,
  UnsupportedCodecError,
} from "../../../media/chunks/ingestVerdict";
import { findObstacleToCopy } from "../../../media/chunks/obstacleToCopy";
import { planChunks, summarizeChunkPlan } from "../../../media/chunks/planChunks";
import { assignPreroll, closedGopKeyframes } from "../../../media/chunks/preroll";
import { checkBoxes, checkMovie } from "../../../media/container/checkMovie";
import { isHevcFourcc } from "../../../media/container/fourcc";
import { measureKeyframeGap } from "../../../media/container/keyframeGap";
import { parseMoov } from "../../../media/container/parseMoov";
import { locatedSampleCount, type MovTrack, type ParsedMovie } from "../../../media/container/sampleTable";
import { readMoov, scanTopLevelAtoms, type TopLevelAtom } from "../../../media/container/scanTopLevelAtoms";
import { hasTransformedVideoTrack } from "../../../media/container/trackMatrix";
import { FfmpegManager } from "../../../media/ffmpeg/FfmpegManager";
import { asMp4File } from "../../../media/ffmpeg/rewrap";
import { ingestChunked } from "./ingestChunked";
import { ingestWholeFile } from "./ingestWholeFile";
import {
  type PipelineCallbacks,
  type PipelineOptions,
  type PipelineResult,
  PipelineRun,
  type PipelineSink,
} from "./PipelineRun";
import {
  CHUNK_REMUX_BYTE_BUDGET,
  estimatedSegmentCount,
  GOP_CEILING_SECONDS,
  MIN_EGRESS_SEGMENTS,
  mebibytes,
  SEGMENT_BYTE_CAP,
} from "./segmentSizing";

interface Route {
  mode: ConvertMode;
  bitstreamFilters: string[];
  /** One FFmpeg run over the whole file suits it better than chunks. */
  prefersWholeFile: boolean;
}

/**
 * Buffers an MP4 or MOV into a channel as MPEG-TS segments. Rejects with `UnsupportedCodecError` or
 * `SourceAnalysisError` for a file that cannot be accepted. Releasing the channel after a failure is the caller's work.
 */
export async function processFile(
  picked: File,
  sink: PipelineSink,
  callbacks: PipelineCallbacks = {},
  options: PipelineOptions = {},
): Promise<PipelineResult> {
  const run = new PipelineRun(sink, callbacks, options);
  run.progress("Scanning MOV atoms", 0, 0);
  const { file: regular, atoms, ftyp, moov, mdat } = await run.timed("scan", openRegularMp4(run, picked));
  run.log(`Atoms: ${atoms.map(({ type, offset, size }) => `${type}@${offset}(${size})`).join(", ")}`);
  run.progress("Parsing moov atom", 0, 0);
  const source = await run.timed("moov read and parse", openChunkSource(regular, { ftyp, moov }));
  // FFmpeg reads whole files too. The blob's parts are not copied.
  const parts = [regular.slice(0, moov.offset), source.moovBytes, regular.slice(moov.offset + moov.size)];
  const file = new File(parts, regular.name, { type: regular.type });
  const { movie } = source;
  checkMovie(file, movie);
  const track = requireVideoTrack(movie);
  const warning = dolbyVisionColourWarning(track);
  if (warning) {
    callbacks.onWarning?.({ code: "dolby-vision-colour", message: warning });
    run.log(`[codec-check] ${warning}`);
  }
  const { mode, bitstreamFilters, prefersWholeFile } = await chooseRoute(run, source, track, mdat);
  run.log(`[codec-check] ${track.codecFourCC} — mode:${mode}`);
  if (mode === "transcode") checkPeakBitrate(track);
  else if (isHevcFourcc(track.codecFourCC)) callbacks.onH265Copy?.();

  const isSmall = file.size < run.options.sizeThreshold;
  const isChunkable = ftyp && mdat && track.stsz.length > 0;
  if (isSmall && (prefersWholeFile || !isChunkable)) {
    run.log(
      mode === "remux" || isChunkable
        ? `[route] ${mode} — using the whole-file path`
        : "[route] transcode on a file that cannot be chunked — using the whole-file path; no segment will be pushed until it finishes",
    );
    return ingestWholeFile(run, { file, movie, mode, bitstreamFilters });
  }
  if (!isChunkable) {
    throw new Error(
      "This file has no contiguous media data to read in pieces (it may be a fragmented MP4). Please re-export it as a standard MP4 or MOV.",
    );
  }
  run.log(
    mode === "remux"
      ? "[route] remux — using the chunked path"
      : "[route] transcode mode — using the chunked path so segments reach MediaPackage while the encoder runs",
  );
  return ingestChunked(run, { file, source, mdat, mode, bitstreamFilters });
}

/** Whether chunks of open GOPs are too large to be decoded from an earlier keyframe on. */
function losesFrames(movie: ParsedMovie, mdat: TopLevelAtom): boolean {
  const track = requireVideoTrack(movie);
  const { targetChunkDuration } = summarizeChunkPlan(movie, mdat.size - mdat.headerSize);
  const plan = planChunks(movie, targetChunkDuration, mdat);
  return !assignPreroll(plan, track.keyframeSamples, closedGopKeyframes(track), track.stsz);
}

/** Rejects as `processFile` does, if the file's headers and tables tell that it will. Reads no media. */
export async function checkFile(picked: File) {
  const scan = await scanTopLevelAtoms(picked);
  checkBoxes(picked, scan);
  if (!scan.moov) {
    throw new UnsupportedCodecError(
      "This file format is not supported. Please upload an MP4 or MOV file.",
      "unknown",
    );
  }
  const movie = await parseMoov(await readMoov(picked, scan.moov));
  checkMovie(picked, movie, scan);
  assertTranscodable(movie.videoTrack);
  return { ...scan, moov: scan.moov, file: picked };
}

async function openRegularMp4(run: PipelineRun, picked: File) {
  const checked = await checkFile(picked);
  if (!checked.isFragmented) return checked;
  run.log("[fmp4] fragmented MP4 — remuxing the container so it can be chunked");
  const manager = new FfmpegManager();
  const file = await run.withWorkers(
    () => manager.terminate(),
    async () => {
      await run.logWaiting("Loading FFmpeg", manager.load(run.options.ffmpeg));
      return asMp4File(await manager.remuxFragmentedMp4(picked), picked.name);
    },
  );
  const rebuilt = await scanTopLevelAtoms(file);
  if (!rebuilt.moov) throw new Error("Remuxed MP4 has no moov");
  run.log("[fmp4] container rebuilt — continuing on the normal path");
  return { ...rebuilt, moov: rebuilt.moov, file };
}

/** The video is copied unless something forbids it. */
async function chooseRoute(
  run: PipelineRun,
  source: ChunkSource,
  track: MovTrack,
  mdat: TopLevelAtom | null,
): Promise<Route> {
  const { file, movie, moovBytes } = source;
  const { shownVideoSec: duration } = editListInfo(movie);
  const hasGaps = Boolean(track.hasGaps || movie.audioTrack?.hasGaps);
  const gop = measureKeyframeGap(track);
  const estimate = estimatedSegmentCount(duration, gop);
  const transcode = (why: string, segmentCount = estimate): Route => {
    run.log(why);
    return {
      mode: "transcode",
      bitstreamFilters: [],
      prefersWholeFile:
        !hasGaps && (segmentCount < MIN_EGRESS_SEGMENTS || (mdat !== null && losesFrames(movie, mdat))),
    };
  };

  const verdict = checkMediaPackageIngest(track);
  const flaw = ingestVerdictReason(verdict);
  if (flaw && !isSpsVuiFixable(verdict) && !isNearCfrFixable(verdict))
    return transcode(`[codec-check] ${flaw}`);
  const needsTiming = isSpsVuiFixable(verdict) || isHevcFourcc(track.codecFourCC);
  const timingFilters = needsTiming ? vuiTimingPatchArgs(track) : [];
  if (isSpsVuiFixable(verdict))
    run.log(`[codec-check] ${flaw} (${timingFilters.join(",")}) — staying on remux`);
  else if (flaw) run.log(`[codec-check] ${flaw} — but the rate is steady, so stream-copying it as declared`);
  if (gop > GOP_CEILING_SECONDS) {
    return transcode(
      `[gop-check] GOP ${gop.toFixed(1)}s > ${GOP_CEILING_SECONDS}s segment ceiling — routing to transcode`,
    );
  }
  if (duration > 0 && estimate < MIN_EGRESS_SEGMENTS) {
    return transcode(
      `[segment-count] ~${estimate} keyframe-aligned segments over ${duration.toFixed(1)}s (<${MIN_EGRESS_SEGMENTS} for egress) — routing to transcode`,
    );
  }
  run.log(
    `[gop-check] GOP ${gop.toFixed(1)}s, ~${estimate} segments — remuxing (oversized GOPs transcode per-chunk)`,
  );

  const scan = await scanHevcRandomAccess(file, track);
  const isLarge = file.size >= run.options.sizeThreshold;
  // A large file without any IDR is copied with its open GOPs: encoding it would take hours.
  const cutsOnIdrs = scan !== undefined && hasOpenGopProblem(scan) && (scan.idrCount > 0 || !isLarge);
  if (cutsOnIdrs) {
    const count = estimatedSegmentCount(duration, scan.maxIdrGapSec);
    const finding = `[open-gop] HEVC with IDRs ${scan.maxIdrGapSec.toFixed(1)}s apart`;
    if (count < MIN_EGRESS_SEGMENTS) {
      return transcode(
        `${finding} yields only ~${count} IDR-aligned segments (<${MIN_EGRESS_SEGMENTS} for egress) — re-encoding so the encoder emits its own`,
        count,
      );
    }
    // Chunks too large to copy would each be encoded in one piece, which can take more memory than there is.
    if (isLarge && maxGopBytes(track, scan.idrSampleIndices) > CHUNK_REMUX_BYTE_BUDGET) {
      return transcode(
        `${finding} yields segments too large to copy — re-encoding so the encoder emits its own`,
        count,
      );
    }
    run.log(
      `${finding} — routing to the chunked path so segments cut on IDRs, not CRAs (~${count} segments)`,
    );
  }

  if (hasGaps)
    return transcode("[edit-list] the sound pauses between edits, where a copy would play what was cut out");
  const obstacle = await findObstacleToCopy(source);
  if (obstacle) return transcode(`[codec-check] ${obstacle}`);
  if (hasTransformedVideoTrack(moovBytes)) {
    return transcode("[rotation] MPEG-TS can't say that the picture is turned — re-encoding it upright");
  }
  if (isHevcFourcc(track.codecFourCC) && !isSpsVuiFixable(verdict))
    run.log(`[codec-check] HEVC — rewriting VUI timing (${timingFilters.join(",")}) and remuxing`);
  const peak = mebibytes(peakWindowBytes(track, 1).peakBytes);
  run.log(
    `[bitrate-check] peak 1s window ≈ ${peak} MB (segments above ${mebibytes(SEGMENT_BYTE_CAP)} MB are rebuilt)`,
  );
  const bitstreamFilters = [...timingFilters, ...colourPatchArgs(track)];
  // Copying a whole file, FFmpeg goes beyond the end of the edit.
  const endsEarly = shownSampleCount(track) < locatedSampleCount(track);
  return { mode: "remux", bitstreamFilters, prefersWholeFile: !cutsOnIdrs && !endsEarly };
}

function checkPeakBitrate(track: MovTrack): void {
  const { peakBytes } = peakWindowBytes(track, 1);
  if (peakBytes / TRANSCODE_SIZE_RATIO > SEGMENT_BYTE_TARGET) {
    throw new UnsupportedCodecError(
      `Source peak bitrate (${((peakBytes * 8) / 1e6).toFixed(0)} Mbps) is too high to fit MediaPackage's 20 MB-per-segment limit even at 1s segments. Please re-export at a lower bitrate or use a shorter clip.`,
      track.codecFourCC,
      track.videoBitDepth,
    );
  }
}
