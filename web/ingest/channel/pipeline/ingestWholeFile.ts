import { isCopyableToTs } from "../../../media/chunks/chunkAudio";
import { type ConvertMode, requireVideoTrack } from "../../../media/chunks/chunkSource";
import { segmentRateCapArgs } from "../../../media/chunks/convertChunkToTs";
import {
  audibleSeconds,
  audioHasPauses,
  audioLeadSeconds,
  editListInfo,
} from "../../../media/chunks/editList";
import { outputFpsArgs, rationalOf, transcodeOutputRate } from "../../../media/chunks/frameRates";
import { earliestVideoPts, latestVideoPts, TICKS_PER_SECOND } from "../../../media/chunks/mpegTs";
import { pictureFilter } from "../../../media/chunks/pictureFilter";
import { isH264Fourcc } from "../../../media/container/fourcc";
import {
  audioMixOf,
  type MovTrack,
  type ParsedMovie,
  sampleCount,
  sampleDuration,
} from "../../../media/container/sampleTable";
import { undecodableVideo } from "../../../media/container/sourceAnalysisError";
import { FfmpegManager, type HlsOutput, WHOLE_FILE_INPUT } from "../../../media/ffmpeg/FfmpegManager";
import { assertNoHole, buildVariantPlaylist, extinfDurations, leadingRun } from "./channelPlaylists";
import { elapsedMs, type PipelineResult, type PipelineRun, type PipelineStage } from "./PipelineRun";
import { readElementDuration } from "./readElementDuration";
import {
  foldShortSegments,
  type HlsSegment,
  oversizedSegmentsToPatch,
  SegmentRepairs,
  tailRebuildPlan,
  totalSeconds,
} from "./segmentRepairs";
import {
  assertLongEnough,
  assertSegmentSize,
  clampSegmentSeconds,
  copySegmentSeconds,
  MIN_EGRESS_SEGMENTS,
  mebibytes,
  PREFERRED_SEGMENT_SECONDS,
  padToBoundary,
  SEGMENT_BYTE_CAP,
  tailPadTarget,
} from "./segmentSizing";
import { ThumbnailTrack } from "./ThumbnailTrack";

const METADATA_TIMEOUT_MS = 4000;
const BATCH_SIZE = 5;
/** A damaged last frame or two are no reason to refuse a file. */
const LOST_END_SEC = 1;
/** About one AAC frame. Audio that ends earlier than this before the video is filled up with silence. */
const AUDIO_SHORTFALL_SEC = 0.025;

interface WholeFileInput {
  file: File;
  movie: ParsedMovie;
  mode: ConvertMode;
  bitstreamFilters: string[];
}

interface Job extends WholeFileInput {
  run: PipelineRun;
  manager: FfmpegManager;
  /** Of the longest track, as the browser sees it. */
  duration: number;
  videoSec: number;
  /** The length to fill the audio up to; 0 when it lasts as long as the video. */
  padAudioToSec: number;
}

interface Rendition {
  mode: ConvertMode;
  master: string;
  segments: HlsSegment[];
  /** Repairs that still run, by the first index they change. Each resolves with whether the push may go on. */
  pending?: Map<number, Promise<boolean>>;
  /** The longest segment that a repair will make. */
  longestRepairSec?: number;
  /** The last segment is there to be discarded, and is left out of the final playlist. */
  hasCloser?: boolean;
}

/** Converts a file in one FFmpeg run, repairs single segments where needed, and pushes them in batches. */
export function ingestWholeFile(run: PipelineRun, input: WholeFileInput): Promise<PipelineResult> {
  const { file, movie } = input;
  const manager = new FfmpegManager();
  const ingest = async () => {
    await run.timed("manager load", run.logWaiting("Loading FFmpeg", manager.load(run.options.ffmpeg)));
    const videoSec = editListInfo(movie).shownVideoSec;
    const elementSec = await readElementDuration(file, METADATA_TIMEOUT_MS);
    if (elementSec === 0) {
      run.log(
        `[duration] <video> gave no metadata in ${METADATA_TIMEOUT_MS}ms — using the parsed duration (${videoSec.toFixed(1)}s)`,
      );
    }
    const duration = elementSec || videoSec;
    assertLongEnough(duration, run.endpointSeconds);

    const lacksAudio = audioHasPauses(movie) || videoSec - audibleSeconds(movie) > AUDIO_SHORTFALL_SEC;
    const padAudioToSec = lacksAudio ? videoSec : 0;
    const job = { ...input, run, manager, duration, videoSec, padAudioToSec };
    const rendition = (input.mode === "remux" && (await transmux(job))) || (await transcode(job));
    const thumbnails = new ThumbnailTrack(run, totalSeconds(rendition.segments));
    await thumbnails.extract(file);
    return pushRendition(job, rendition, thumbnails);
  };
  return run.withWorkers(() => manager.terminate(), ingest);
}

/** Resolves with undefined when the copy can't be made to fit the channel. */
async function transmux(job: Job): Promise<Rendition | undefined> {
  const { run, manager, file, movie, bitstreamFilters, padAudioToSec } = job;
  const videoFourcc = requireVideoTrack(movie).codecFourCC;
  const copyAudio = isCopyableToTs(movie.audioTrack);
  const hlsTime = copySegmentSeconds(job.duration, file.size);
  run.log(
    job.duration > 0
      ? `Duration: ${job.duration.toFixed(1)}s — ${((file.size * 8) / job.duration / 1000).toFixed(0)} kb/s, hls_time=${hlsTime}s (segments of ~${mebibytes((file.size / job.duration) * hlsTime)} MB, first playback after ~${firstPlaybackSeconds(hlsTime)}s ingested)`
      : `Could not detect duration, using default hls_time=${hlsTime}s`,
  );
  const copy = await convert(job, "Transmuxing", hlsTime, () =>
    manager.transmuxToHls(file, hlsTime, {
      ...{ videoFourcc, copyAudio, bitstreamFilters, padAudioToSec },
      mix: audioMixOf(movie),
    }),
  );
  const segments = foldShortSegments(copy.segments, PREFERRED_SEGMENT_SECONDS) ?? copy.segments;
  if (segments.length < copy.segments.length) {
    run.log(
      `hls_time=${hlsTime}s: folded sub-${PREFERRED_SEGMENT_SECONDS}s segments into neighbours (${copy.segments.length} → ${segments.length} segments)`,
    );
  }
  const shortestSec = Math.min(...segments.map(({ seconds }) => seconds));
  run.log(`Used hls_time=${hlsTime}s (${segments.length} segments, min ${shortestSec.toFixed(2)}s)`);

  const repairs = new SegmentRepairs(run, manager, movie, segments);
  const pending = new Map<number, Promise<boolean>>();
  const isH264 = isH264Fourcc(videoFourcc);
  const sizes = segments.map(({ blob }) => blob.size);
  let patched = Promise.resolve(true);
  if (Math.max(...sizes) > SEGMENT_BYTE_CAP) {
    const indices = (isH264 && !run.options.encryptedEgress && oversizedSegmentsToPatch(sizes)) || [];
    const [first] = indices;
    if (first === undefined) {
      const reason = isH264
        ? "too many segments are oversized to patch"
        : `${videoFourcc} can't be patched without changing codec mid-variant`;
      const why = run.options.encryptedEgress
        ? "an encrypted channel can't carry a re-encoded segment spliced into a stream copy"
        : reason;
      run.log(
        `Remux produced a ${mebibytes(Math.max(...sizes))} MB segment (cap ${mebibytes(SEGMENT_BYTE_CAP)} MB) and ${why}; falling back to transcode`,
      );
      return undefined;
    }
    // Segments before the first oversized one are pushed meanwhile. With none, the user waits and sees progress.
    // A rebuild also holds the audio up to the next segment's first frame.
    for (const index of indices.flatMap((index) => [index, index + 1])) await repairs.keepLeadingAudio(index);
    const report = (done: number, total: number) => run.progress("Transcoding", done, total);
    patched = repairs.reencodeOversizedSegments(indices, first === 0 ? report : undefined);
    if (first === 0 && !(await run.logWaiting("Re-encoding the first segment", patched))) return undefined;
    if (first > 0) {
      run.log(
        `Re-encoding runs while segments 0-${first - 1} upload; the push waits at segment ${first} only if it gets there first`,
      );
    }
    pending.set(first, patched);
  }

  const durations = segments.map(({ seconds }) => seconds);
  await run.resizeEndpoint(durations, "segments");
  const rendition = { mode: "remux" as const, master: copy.master, segments, pending };
  if (!run.options.padTail) {
    await patched;
    const closing = repairs.appendCloserSegment();
    return { ...rendition, hasCloser: await run.logWaiting("The closing segment", closing) };
  }
  if (!isH264)
    run.log(
      `Tail rebuild skipped for ${videoFourcc}: it would re-encode to H.264 and change codec mid-variant`,
    );
  const target = tailPadTarget(run.endpointSeconds, totalSeconds(segments));
  const plan = isH264 ? tailRebuildPlan(durations, target) : undefined;
  if (plan) {
    await repairs.keepLeadingAudio(plan.index);
    run.log(
      `Rebuilding the final ${plan.sourceSec}s segment as ${plan.newDurationSec}s (+${plan.padSec}s held frame) so the asset ends on a ${target}s boundary — segments 0-${plan.index - 1} upload while it runs`,
    );
    pending.set(
      plan.index,
      patched.then((isPatched) => repairs.rebuildTail(plan).then(() => isPatched)),
    );
  }
  return { ...rendition, longestRepairSec: plan?.newDurationSec };
}

async function transcode(job: Job): Promise<Rendition> {
  const { run, manager, file, movie, duration, videoSec, padAudioToSec } = job;
  const track = requireVideoTrack(movie);
  const hlsTime = clampSegmentSeconds(duration, PREFERRED_SEGMENT_SECONDS);
  run.throwIfAborted();
  run.log(
    `Duration: ${duration.toFixed(1)}s — transcode mode, hls_time=${hlsTime}s (first playback after ~${firstPlaybackSeconds(hlsTime)}s ingested)`,
  );
  // A transmux has already written the source, unless a repair hung and took the instance with it.
  const isWritten = job.mode === "remux" && manager.instance.loaded;
  if (!manager.instance.loaded) await manager.recycle(run.options.ffmpeg);
  if (!isWritten) await manager.writeWhole(WHOLE_FILE_INPUT, file);
  await run.resizeEndpoint([hlsTime], "segments");
  // The output ends with the video, also when the audio lasts longer.
  const target = run.options.padTail ? tailPadTarget(run.endpointSeconds, videoSec) : 0;
  const padSec = padToBoundary(videoSec, target);
  if (padSec > 0) {
    run.log(
      `Padding tail by ${padSec}s to reach a ${target}s boundary (MediaPackage drops the trailing partial segment)`,
    );
  } else if (run.options.padTail && target === 0) {
    run.log(
      `Tail padding skipped: this channel builds ${run.endpointSeconds}s segments, so padding would hold a frame for up to that long`,
    );
  }
  const encoded = await convert(job, "Transcoding", hlsTime, () =>
    manager.transcodeToHls(hlsTime, {
      sourceSec: videoSec,
      startSec: audioLeadSeconds(movie),
      fpsArgs: outputFpsArgs(track),
      hasAudio: movie.audioTrack !== null,
      mix: audioMixOf(movie),
      rateArgs: segmentRateCapArgs(hlsTime),
      videoFilter: [longEndFilter(track, videoSec), pictureFilter(track)].filter(Boolean).join(),
      padSec,
      padAudioToSec,
    }),
  );
  await assertVideoReaches(videoSec, encoded.segments);
  return { mode: "transcode", ...encoded };
}

/** FFmpeg goes on with the audio alone when the rest of the video can't be decoded, and reports success. */
async function assertVideoReaches(videoSec: number, segments: readonly HlsSegment[]): Promise<void> {
  const bytesOf = async (segment?: HlsSegment) =>
    new Uint8Array((await segment?.blob.arrayBuffer()) ?? new ArrayBuffer(0));
  const firstPts = earliestVideoPts(await bytesOf(segments[0]));
  const lastPts = latestVideoPts(await bytesOf(segments.at(-1)));
  const shownSec = ((lastPts ?? 0) - (firstPts ?? 0)) / TICKS_PER_SECOND;
  if (shownSec < videoSec - LOST_END_SEC)
    throw undecodableVideo(`the video ends after ${shownSec.toFixed(1)} of ${videoSec.toFixed(1)} s`);
}

/**
 * A still can end a screen recording. FFmpeg drops the time for which the last frame stays, and after B-frames of uneven
 * lengths that frame too, unless it is held for as long and then cut where the video ends.
 */
function longEndFilter(track: MovTrack, videoSec: number): string {
  const rate = transcodeOutputRate(track);
  const lastFrameSec = sampleDuration(track, sampleCount(track) - 1) / track.timescale;
  if (lastFrameSec * rate <= 1.5) return "";
  const hold = `tpad=stop_mode=clone:stop_duration=${lastFrameSec.toFixed(6)}`;
  return `${hold},fps=${rationalOf(rate)},trim=end_frame=${Math.round(videoSec * rate)}`;
}

/** The egress serves nothing before it has its first segments. */
const firstPlaybackSeconds = (hlsTime: number) => (hlsTime * MIN_EGRESS_SEGMENTS).toFixed(1);

async function convert(
  { run, manager, duration }: Job,
  stage: PipelineStage,
  hlsTime: number,
  start: () => Promise<HlsOutput>,
) {
  run.throwIfAborted();
  run.log(stage === "Transmuxing" ? "Transmuxing to HLS..." : "Transcoding to HLS (libx264 ultrafast)...");
  const report = (fraction: number) =>
    run.progress(stage, Math.min(1, Math.max(0, fraction)) * duration, duration);
  report(0);
  const unsubscribe = manager.instance.onProgress(report);
  const startedAt = performance.now();
  const output = await run.timed(stage, start()).finally(unsubscribe);
  const what = stage === "Transmuxing" ? "Transmux" : "Transcode";
  run.log(`${what} complete: ${elapsedMs(startedAt)}ms (hls_time=${hlsTime}s)`);
  report(1);
  const durations = extinfDurations(output.mediaPlaylistText);
  const segments = output.segmentBlobs.map(
    (blob, index): HlsSegment => ({
      blob,
      filename: output.segmentEntries[index]?.filename ?? "",
      seconds: durations[index] ?? 0,
    }),
  );
  return { master: output.masterPlaylistText, segments };
}

async function pushRendition(
  { run, manager }: Job,
  { mode, master, segments, pending, longestRepairSec, hasCloser }: Rendition,
  thumbnails: ThumbnailTrack,
): Promise<PipelineResult> {
  const { sink } = run;
  const startedAt = performance.now();
  const total = segments.length;
  const lastBatchStart = Math.floor((total - 1) / BATCH_SIZE) * BATCH_SIZE;
  const accepted = new Set<number>();
  let anchorMs = 0;
  const pushVariant = (count = leadingRun(accepted), isFinal = false) =>
    sink.pushPlaylist(
      "stream",
      buildVariantPlaylist(segments, anchorMs, { count, isFinal, longestSec: longestRepairSec }),
    );

  const batches = Math.ceil(total / BATCH_SIZE);
  run.log(`Pushing ${total} segments in batches of ${BATCH_SIZE} (${batches} batches)...`);
  run.progress("Ingesting", 0, total);
  let batchStartedAt = startedAt;
  for (const [index, segment] of segments.entries()) {
    const repair = pending?.get(index);
    if (repair && !(await run.logWaiting(segment.filename, repair))) {
      throw new Error(
        `Could not re-encode segment ${index}, which is larger than MediaPackage accepts. Please try this file again.`,
      );
    }
    run.throwIfAborted();
    assertSegmentSize(segment.blob.size, index);
    const { ok } = await sink.pushSegment(segment.filename, segment.blob);
    if (index === 0) anchorMs = run.options.nowMs();
    if (ok) accepted.add(index);
    run.log(`  ${segment.filename}: ${ok ? "ok" : "failed"}`);

    const count = index + 1;
    if (ok && index === 0) {
      await pushVariant();
      await sink.pushMasterPlaylist(master);
      run.log("Pushed initial variant + master (after seg0) — egress online");
    }
    if (count % BATCH_SIZE === 0 || count === total) {
      if (accepted.size === 0)
        throw new Error("MediaPackage cannot process this file — unsupported codec or format.");
      await Promise.all([pushVariant(), thumbnails.pushShare(count / total, anchorMs)]);
      const batch = Math.ceil(count / BATCH_SIZE);
      const batchMs = elapsedMs(batchStartedAt);
      run.log(`  batch ${batch}/${batches} (${batchMs}ms, thumbs: ${thumbnails.pushed})`);
      run.callbacks.onTimings?.({ [`batch_${batch}`]: batchMs });
      batchStartedAt = performance.now();
    } else if (ok && index > lastBatchStart && (count - lastBatchStart) % 2 === 0) await pushVariant();
    // After the playlist: this count decides whether the file can be presented.
    run.progress("Ingesting", count, total);
  }

  run.throwIfAborted();
  assertNoHole(accepted, total);
  // The sink can hold the final playlist for minutes, and the instance holds the whole file.
  manager.terminate();
  await pushVariant(hasCloser ? total - 1 : total, true);
  const end = hasCloser ? "closer segment excluded — real content only" : "type stays EVENT";
  run.log(`Pushed final playlist with EXT-X-ENDLIST (${end})`);
  const durationMs = elapsedMs(startedAt);
  run.log(`Ingest complete: ${durationMs}ms`);
  run.callbacks.onTimings?.({ ingest: durationMs });
  return { segmentCount: total, durationMs, mode, firstSegmentEpochMs: anchorMs };
}
