// A stream copy is cut on the source's keyframes, so some segments are too short, too large, or end off the
// channel's grid. These repairs spare the file a full transcode.
import { errorMessage } from "../../../lib/errorMessage";
import { chunkTimeoutMs, segmentRateCapArgs } from "../../../media/chunks/convertChunkToTs";
import { audioLeadSeconds } from "../../../media/chunks/editList";
import { outputFpsArgs } from "../../../media/chunks/frameRates";
import { earliestVideoPts, shiftTsTimestamps, splitLeadingAudio } from "../../../media/chunks/mpegTs";
import { pictureFilter } from "../../../media/chunks/pictureFilter";
import { measureKeyframeGap } from "../../../media/container/keyframeGap";
import {
  audioMixOf,
  compositionTimes,
  earliest,
  type ParsedMovie,
  sampleCount,
  sampleDuration,
} from "../../../media/container/sampleTable";
import type { Bytes } from "../../../media/container/sourceFile";
import { type FfmpegManager, WHOLE_FILE_INPUT } from "../../../media/ffmpeg/FfmpegManager";
import { withWorkTimeout } from "../../../media/ffmpeg/withWorkTimeout";
import type { ChannelSegment } from "./channelPlaylists";
import type { PipelineRun } from "./PipelineRun";
import { h264ProfileArgs, mebibytes, padToBoundary, roundTo, SEGMENT_BYTE_CAP, sum } from "./segmentSizing";

const MAX_PATCHES = 12;
const MAX_PATCHED_SHARE = 0.05;
const CLOSER = { sourceSec: 0.04, padSec: 1 };
/** More than the rounding of a long playlist adds up to, and less than a frame. */
const START_TOLERANCE_SEC = 0.002;

export interface HlsSegment extends ChannelSegment {
  blob: Blob;
}

export const totalSeconds = (segments: readonly ChannelSegment[]) =>
  sum(segments.map(({ seconds }) => seconds));

const asSegmentBlob = (...parts: BlobPart[]) => new Blob(parts, { type: "video/MP2T" });

/** Joins each segment below `minSeconds` with its shorter neighbour. Undefined when that can't be done for all. */
export function foldShortSegments(
  segments: readonly HlsSegment[],
  minSeconds: number,
  capBytes = SEGMENT_BYTE_CAP,
): HlsSegment[] | undefined {
  const folded = [...segments];
  for (;;) {
    const durations = folded.map(({ seconds }) => seconds);
    const shortest = Math.min(...durations);
    if (shortest >= minSeconds) return folded;
    const index = durations.indexOf(shortest);
    const at = (durations[index - 1] ?? Infinity) <= (durations[index + 1] ?? Infinity) ? index - 1 : index;
    const [earlier, later] = [folded[at], folded[at + 1]];
    if (!earlier || !later || earlier.blob.size + later.blob.size > capBytes) return undefined;
    const seconds = roundTo(earlier.seconds + later.seconds, 6);
    folded.splice(at, 2, { ...earlier, seconds, blob: asSegmentBlob(earlier.blob, later.blob) });
  }
}

/** The indices above the cap; undefined when there are so many that a full transcode is better. */
export function oversizedSegmentsToPatch(sizes: readonly number[], capBytes = SEGMENT_BYTE_CAP) {
  const indices = sizes.flatMap((size, index) => (size > capBytes ? [index] : []));
  const most = Math.max(1, Math.min(MAX_PATCHES, Math.floor(sizes.length * MAX_PATCHED_SHARE)));
  return indices.length <= most ? indices : undefined;
}

/** Undefined when the asset already ends on a boundary. */
export function tailRebuildPlan(durations: readonly number[], boundary: number) {
  const sourceSec = durations.at(-1);
  const padSec = padToBoundary(sum(durations), boundary);
  if (sourceSec === undefined || padSec === 0) return undefined;
  const newDurationSec = roundTo(sourceSec + padSec, 6);
  return {
    index: durations.length - 1,
    startSec: sum(durations.slice(0, -1)),
    sourceSec,
    padSec,
    newDurationSec,
  };
}

/** For a segment that another encoder has made than those around it. */
function markDiscontinuityAround(entries: readonly HlsSegment[], index: number): void {
  for (const entry of entries.slice(index, index + 2)) entry.isDiscontinuous = true;
}

/** Re-encodes single segments in place, from the source that the manager holds. Run one repair at a time. */
export class SegmentRepairs {
  constructor(
    private readonly run: PipelineRun,
    private readonly manager: FfmpegManager,
    private readonly movie: ParsedMovie,
    private readonly segments: HlsSegment[],
  ) {}

  /**
   * Moves the audio that is heard before a segment's first frame into the segment before. A rebuild starts with the
   * frame. Has to be done before either is pushed.
   */
  async keepLeadingAudio(index: number): Promise<void> {
    const [before, segment] = [this.segments[index - 1], this.segments[index]];
    if (!before || !segment) return;
    const { leading, rest } = splitLeadingAudio(new Uint8Array(await segment.blob.arrayBuffer()));
    before.blob = asSegmentBlob(before.blob, leading);
    segment.blob = asSegmentBlob(rest);
  }

  /** Resolves with whether all of them were rebuilt. */
  async reencodeOversizedSegments(
    indices: readonly number[],
    onProgress?: (doneSec: number, totalSec: number) => void,
  ): Promise<boolean> {
    const listed = [...this.segments.entries()].filter(([index]) => indices.includes(index));
    const totalSec = totalSeconds(listed.map(([, segment]) => segment));
    const size = mebibytes(sum(listed.map(([, { blob }]) => blob.size)));
    this.run.log(
      `Remux left ${listed.length} segment(s) over the ${mebibytes(SEGMENT_BYTE_CAP)} MB cap (${size} MB of ${this.segments.length} segments); re-encoding just those instead of the whole file`,
    );
    let doneSec = 0;
    for (const [index, { seconds }] of listed) {
      onProgress?.(doneSec, totalSec);
      const { startSec, sourceSec: durationSec } = this.rangeOf(index);
      try {
        const options = this.encodeOptions(seconds);
        const bytes = await this.withinLimit(
          seconds,
          this.manager.transcodeRangeToTs(WHOLE_FILE_INPUT, { startSec, durationSec }, options),
        );
        await this.replace(index, bytes, seconds);
      } catch (error) {
        this.run.log(`  segment ${index} rebuild failed (${errorMessage(error)})`);
        return false;
      }
      doneSec += seconds;
    }
    onProgress?.(totalSec, totalSec);
    return true;
  }

  /** Holds the last frame up to the boundary. A failure only degrades. */
  async rebuildTail(plan: NonNullable<ReturnType<typeof tailRebuildPlan>>): Promise<void> {
    try {
      const options = this.encodeOptions(plan.newDurationSec);
      const range = { ...this.rangeOf(plan.index), padSec: plan.padSec };
      const bytes = await this.withinLimit(
        plan.newDurationSec,
        this.manager.transcodeTailToTs(WHOLE_FILE_INPUT, range, options),
      );
      await this.replace(plan.index, bytes, plan.newDurationSec);
    } catch (error) {
      const detail = `Could not rebuild the final segment; MediaPackage will drop ~${plan.sourceSec.toFixed(1)}s of tail`;
      this.run.degrade("tail-pad-failed", detail, error);
      this.run.log(`Tail rebuild failed (non-fatal): ${errorMessage(error)}`);
    }
  }

  /**
   * The packager holds the newest segment back and discards it when the playlist closes. This appends one for it
   * to discard in place of the real tail. Resolves with whether it did.
   */
  async appendCloserSegment(): Promise<boolean> {
    const filename = this.segments
      .at(-1)
      ?.filename.replace(/\d+(?=\.ts$)/, (number) => `${Number(number) + 1}`);
    if (!filename) return false;
    const seconds = CLOSER.sourceSec + CLOSER.padSec;
    // From before the last frame, however long that is: without a frame there is nothing to hold.
    const reachSec = Math.max(CLOSER.sourceSec, 1.5 * this.lastFrameSeconds());
    const endSec = totalSeconds(this.segments) + audioLeadSeconds(this.movie);
    const range = { ...CLOSER, startSec: Math.max(0, endSec - reachSec) };
    try {
      const options = this.encodeOptions(seconds);
      // FFmpeg first decodes from the keyframe before that.
      const decodedSec = this.movie.videoTrack ? measureKeyframeGap(this.movie.videoTrack) : 0;
      const bytes = await this.withinLimit(
        decodedSec + seconds,
        this.manager.transcodeTailToTs(WHOLE_FILE_INPUT, range, options),
      );
      this.segments.push({ filename, seconds, isDiscontinuous: true, blob: asSegmentBlob(bytes) });
      this.run.log(
        `Appended closer segment ${filename} (${seconds}s held frame) — MediaPackage holds the newest segment at the live edge and discards it at ENDLIST, so the closer is sacrificed instead of the real tail; it is excluded from the final playlist`,
      );
      return true;
    } catch (error) {
      this.run.log(`Closer segment build failed (non-fatal): ${errorMessage(error)}`);
      return false;
    }
  }

  /** A hung repair would hold up the files behind this one. Only the end of its instance ends it. */
  private withinLimit(seconds: number, repair: Promise<Bytes>): Promise<Bytes> {
    return withWorkTimeout(repair, chunkTimeoutMs(seconds), () => {
      this.manager.terminate();
      return new Error("FFmpeg hangs");
    });
  }

  /**
   * The stretch of the source that a segment holds, as FFmpeg counts: from the start of the audio or the video,
   * whichever comes first. The playlist's durations are rounded, and in a long film their sum can lie behind the
   * segment's first frame, which FFmpeg would then drop.
   */
  private rangeOf(index: number): { startSec: number; sourceSec: number } {
    const listedSec = totalSeconds(this.segments.slice(0, index));
    const endSec = listedSec + (this.segments[index]?.seconds ?? 0);
    const { videoTrack } = this.movie;
    const times = videoTrack ? compositionTimes(videoTrack) : new Float64Array();
    const firstTime = earliest(times);
    const secondsOf = (time: number) => (time - firstTime) / (videoTrack?.timescale ?? 1);
    const keyframe = times.findIndex((time) => Math.abs(secondsOf(time) - listedSec) < START_TOLERANCE_SEC);
    // An open GOP has frames that are shown before its keyframe.
    const startSec = keyframe < 0 ? listedSec : secondsOf(earliest(times.subarray(keyframe)));
    return { startSec: startSec + audioLeadSeconds(this.movie), sourceSec: endSec - startSec };
  }

  private lastFrameSeconds(): number {
    const { videoTrack } = this.movie;
    return videoTrack ? sampleDuration(videoTrack, sampleCount(videoTrack) - 1) / videoTrack.timescale : 0;
  }

  private encodeOptions(seconds: number) {
    const { videoTrack, audioTrack } = this.movie;
    return {
      fpsArgs: outputFpsArgs(videoTrack),
      hasAudio: audioTrack !== null,
      mix: audioMixOf(this.movie),
      rateArgs: segmentRateCapArgs(seconds),
      profileArgs: h264ProfileArgs(videoTrack?.h264ProfileIdc),
      videoFilter: videoTrack ? pictureFilter(videoTrack) : undefined,
    };
  }

  private async replace(index: number, rebuilt: Bytes, seconds: number): Promise<void> {
    const segment = this.segments[index] as HlsSegment;
    // What the encoder puts before the first frame is its own priming.
    const { rest } = splitLeadingAudio(rebuilt);
    const blob = asSegmentBlob(await this.alignRebuiltSegment(index, rest, segment.blob));
    this.run.log(
      `  segment ${index} (${seconds.toFixed(2)}s): ${mebibytes(segment.blob.size)} MB → ${mebibytes(blob.size)} MB`,
    );
    Object.assign(segment, { blob, seconds });
    markDiscontinuityAround(this.segments, index);
  }

  /** Moves a rebuilt segment, whose timestamps start afresh, to where the copied one lay. */
  private async alignRebuiltSegment(index: number, rebuilt: Bytes, replaced: Blob): Promise<Bytes> {
    const from = earliestVideoPts(rebuilt);
    const to = earliestVideoPts(new Uint8Array(await replaced.arrayBuffer()));
    if (from === undefined || to === undefined) {
      this.run.log(`  segment ${index}: no video PTS found, leaving the rebuild's own timestamps`);
      return rebuilt;
    }
    const shiftSec = (to - from) / 90_000;
    const sign = shiftSec < 0 ? "" : "+";
    this.run.log(`  segment ${index}: shifted ${sign}${shiftSec.toFixed(2)}s onto the copied timeline`);
    return shiftTsTimestamps(rebuilt, shiftSec);
  }
}
