import { type ChunkSource, type ConvertMode, requireVideoTrack } from "../../../media/chunks/chunkSource";
import { hasOpenGopProblem, scanHevcRandomAccess } from "../../../media/chunks/hevcRandomAccess";
import { type ChunkPlanEntry, planChunks, summarizeChunkPlan } from "../../../media/chunks/planChunks";
import { assignPreroll, closedGopKeyframes } from "../../../media/chunks/preroll";
import { isH264Fourcc, isHevcFourcc } from "../../../media/container/fourcc";
import { sampleBytesBetween } from "../../../media/container/sampleTable";
import type { TopLevelAtom } from "../../../media/container/scanTopLevelAtoms";
import { noVideoTrack } from "../../../media/container/sourceAnalysisError";
import type { ChannelSegment } from "./channelPlaylists";
import type { PipelineRun } from "./PipelineRun";
import {
  assertLongEnough,
  CHUNK_REMUX_BYTE_BUDGET,
  DURATION_TOLERANCE_SECONDS,
  endpointSecondsFor,
  MIN_EGRESS_SEGMENTS,
  mebibytes,
  roundTo,
  tailPadSeconds,
  tailPadTarget,
} from "./segmentSizing";

export interface ChunkSegment extends ChannelSegment {
  chunk: ChunkPlanEntry;
  mode: ConvertMode;
  tailPadSec: number;
}

/** Decides where the file is cut and how each chunk is converted, and sizes the channel's endpoint to fit. */
export async function planChannelChunks(
  run: PipelineRun,
  { source, mdat, mode: wanted }: { source: ChunkSource; mdat: TopLevelAtom; mode: ConvertMode },
): Promise<{ mode: ConvertMode; segments: ChunkSegment[] }> {
  const track = requireVideoTrack(source.movie);
  const summary = summarizeChunkPlan(source.movie, mdat.size - mdat.headerSize);
  assertLongEnough(summary.duration, run.endpointSeconds);

  const scan = wanted === "remux" ? await scanHevcRandomAccess(source.file, track) : undefined;
  const cuts = scan?.idrCount && hasOpenGopProblem(scan) ? scan.idrSampleIndices : undefined;
  if (scan && cuts) {
    run.log(
      `[open-gop] HEVC with ${scan.openCount} open random-access point(s) and IDRs up to ${scan.maxIdrGapSec.toFixed(1)}s apart — cutting on the ${cuts.length} IDRs only, so no segment carries leading pictures from the one before it`,
    );
  }
  const planned = planChunks(source.movie, summary.targetChunkDuration, mdat, cuts);
  const durations = planned.map(({ duration }) => duration);

  const isOversized = ({ sampleStart, sampleEnd }: ChunkPlanEntry) =>
    sampleBytesBetween(track, sampleStart, sampleEnd) > CHUNK_REMUX_BYTE_BUDGET;
  const endpointSeconds = run.sink.setSegmentDuration ? endpointSecondsFor(durations) : run.endpointSeconds;
  const chunks = foldShortTailChunk(
    planned,
    endpointSeconds,
    (merged) => wanted === "transcode" || !isOversized(merged),
  );
  const last = chunks.at(-1);
  if (!last) throw noVideoTrack("No video track found in moov atom");
  if (chunks !== planned) {
    run.log(
      `Tail: the last ${durations.at(-1)?.toFixed(2)}s chunk is under the ${endpointSeconds}s endpoint segment (the packager would discard it) — folded into chunk ${last.index} (${last.duration.toFixed(2)}s)`,
    );
  }
  run.log(
    `Video: ${summary.duration.toFixed(1)}s, ${summary.fps.toFixed(3)} fps, ${summary.totalSamples} samples, ${summary.avgBitrateMbps.toFixed(1)} Mbps; ${chunks.length} chunks of ~${summary.targetChunkDuration}s, ${mebibytes((mdat.size - mdat.headerSize) / chunks.length)} MB each; HLS segments of ${summary.hlsSegmentDuration}s`,
  );
  await run.resizeEndpoint(durations, "chunks");

  const target = run.options.padTail ? tailPadTarget(run.endpointSeconds, last.duration) : 0;
  const { mode, tailPadSec, forcedCount } = resolveChunkedMode(wanted, {
    fourcc: track.codecFourCC,
    encryptedEgress: run.options.encryptedEgress,
    oversized: chunks.map(isOversized),
    boundaryPadSec: tailPadSeconds(last.duration, target),
  });
  if (forcedCount > 0) {
    const why = isHevcFourcc(track.codecFourCC)
      ? "HEVC cannot mix codecs mid-variant"
      : "an encrypted channel repackages to CMAF, whose single init segment cannot describe two encoders' parameter sets";
    run.log(
      `${forcedCount}/${chunks.length} chunks exceed the per-chunk remux budget; ${why}, so transcoding the whole file`,
    );
  }
  if (tailPadSec > 0) {
    run.log(
      `Tail: chunk ${last.index} will be transcoded with +${tailPadSec}s held frame so it reaches the ${target}s endpoint segment`,
    );
  }

  const padOf = (chunk: ChunkPlanEntry) => (chunk === last ? tailPadSec : 0);
  const modes = chunks.map((chunk) => (padOf(chunk) > 0 || isOversized(chunk) ? "transcode" : mode));
  const encoded = chunks.filter((_, index) => modes[index] === "transcode");
  assignPreroll(encoded, track.keyframeSamples, closedGopKeyframes(track), track.stsz);
  const segments = chunks.map((chunk, index) => ({
    chunk,
    filename: `seg${index}.ts`,
    seconds: chunk.duration + padOf(chunk),
    isDiscontinuous: index > 0 && modes[index] !== modes[index - 1],
    mode: modes[index] ?? mode,
    tailPadSec: padOf(chunk),
  }));
  return { mode, segments };
}

/** Joins a last chunk that the packager would discard with the one before. Returns `chunks` itself otherwise. */
export function foldShortTailChunk(
  chunks: ChunkPlanEntry[],
  endpointSeconds: number,
  accepts: (merged: ChunkPlanEntry) => boolean,
): ChunkPlanEntry[] {
  const [before, last] = chunks.slice(-2);
  if (!before || !last || chunks.length <= MIN_EGRESS_SEGMENTS) return chunks;
  if (before.part !== last.part) return chunks;
  if (last.duration >= endpointSeconds - DURATION_TOLERANCE_SECONDS) return chunks;
  const merged = {
    ...before,
    sampleEnd: last.sampleEnd,
    mdatByteEnd: last.mdatByteEnd,
    duration: roundTo(before.duration + last.duration, 6),
  };
  return accepts(merged) ? [...chunks.slice(0, -2), merged] : chunks;
}

/** Where copied and encoded chunks can't be mixed, one chunk that needs an encode decides for the whole file. */
export function resolveChunkedMode(
  mode: ConvertMode,
  facts: { fourcc: string; encryptedEgress: boolean; oversized: boolean[]; boundaryPadSec: number },
): { mode: ConvertMode; tailPadSec: number; forcedCount: number } {
  const { fourcc, encryptedEgress, oversized, boundaryPadSec } = facts;
  const tailPadSec = mode === "transcode" || isH264Fourcc(fourcc) ? boundaryPadSec : 0;
  const mustBeUniform = mode === "remux" && (isHevcFourcc(fourcc) || encryptedEgress);
  const forcedCount = mustBeUniform
    ? oversized.filter((isOver, index) => isOver || (tailPadSec > 0 && index === oversized.length - 1)).length
    : 0;
  return forcedCount > 0
    ? { mode: "transcode", tailPadSec: boundaryPadSec, forcedCount }
    : { mode, tailPadSec, forcedCount };
}
