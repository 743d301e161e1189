import type { MovTrack } from "../container/sampleTable";
import { evenSizeFilter } from "../ffmpeg/ffmpegArgs";
import { rationalOf, transcodeOutputRate } from "./frameRates";
import type { ChunkPlanEntry } from "./planChunks";

/** A chunk's place among the frames that a transcode of the whole file would write. */
export function outputFrames(track: MovTrack, { startTime, duration }: ChunkPlanEntry) {
  const { numerator, denominator } = transcodeOutputRate(track);
  const frameSec = denominator / numerator;
  // Through microseconds, because one chunk's end and the next one's start are different floating-point sums.
  const frameAt = (seconds: number) => Math.round(Math.round(seconds * 1e6) / 1e6 / frameSec);
  const first = frameAt(startTime);
  return { first, count: Math.max(1, frameAt(startTime + duration) - first), frameSec };
}

/**
 * The filters of a chunk's transcode. `prerollFrames` counts the output frames that the caller drops from the
 * start, hidden ones included.
 */
export function chunkVideoFilter(track: MovTrack, chunk: ChunkPlanEntry, prerollFrames?: number): string {
  const hiddenFrames = prerollFrames === undefined ? (chunk.editTrim?.frames ?? 0) : 0;
  const filters = [hiddenFrames > 0 ? `trim=start_frame=${hiddenFrames}` : "", "setpts=PTS-STARTPTS"];

  const rate = transcodeOutputRate(track);
  const isAtOutputRate = track.stts.every(
    ({ duration }) => duration * rate.numerator === track.timescale * rate.denominator,
  );
  if (!isAtOutputRate) {
    // FFmpeg does not know how long a chunk's last frame stays, and a still can last for seconds.
    // Hold it, and cut where the next chunk starts.
    const endFrame = (prerollFrames ?? 0) + outputFrames(track, chunk).count;
    filters.push(`fps=${rationalOf(rate)}`, "tpad=stop_mode=clone:stop=-1", `trim=end_frame=${endFrame}`);
  }
  return [...filters, evenSizeFilter(track)].filter(Boolean).join(",");
}
