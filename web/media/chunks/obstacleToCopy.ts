import { parseH264Config } from "../container/h264SliceHeader";
import { changesDescription } from "../container/sampleTable";
import { type ChunkSource, requireVideoTrack } from "./chunkSource";
import { editListInfo } from "./editList";
import { canStartOnKeyframes } from "./h264RandomAccess";

/** Why the video must be encoded anew, whatever its segments are wrapped in; undefined if it can be copied. */
export async function findObstacleToCopy({ file, movie }: ChunkSource): Promise<string | undefined> {
  const track = requireVideoTrack(movie);
  if (track.faultyX264Build) {
    return `lossless or 4:4:4 H.264 from x264 build ${track.faultyX264Build} — re-encoding so that viewers can join at any time`;
  }
  if (track.edits) return "the edit list cuts frames out of the film — re-encoding without them";
  const { hiddenVideoFrames, hiddenVideoSec, trailingVideoFrames } = editListInfo(movie);
  if (hiddenVideoFrames > 0) {
    return `edit list hides the first ${hiddenVideoFrames} frames (${hiddenVideoSec.toFixed(3)} s) — re-encoding so playback starts on the first shown frame`;
  }
  if (trailingVideoFrames > 0)
    return "the edit list ends among B-frames — re-encoding so playback ends on the last shown frame";
  if (changesDescription(track))
    return "the video changes its sample description — re-encoding for one decoder";
  if (track.avcConfig && parseH264Config(track.avcConfig)?.sps.isFrameOnly === false)
    return "the video can be interlaced, and players would show comb lines — re-encoding it progressive";
  if (!(await canStartOnKeyframes(file, track)))
    return "H.264 with open GOPs, on which decoders can't start — re-encoding so that viewers can join and seek at any time";
}
