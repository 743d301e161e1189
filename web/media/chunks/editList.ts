import { compositionTimes, earliest, type MovTrack, type ParsedMovie } from "../container/sampleTable";

/** An edit that hides less than this is rounding. */
const HIDDEN_THRESHOLD_SEC = 0.0005;

export interface EditListInfo {
  /** The media time at which each track's presentation starts. */
  videoEditSec: number;
  audioEditSec: number;
  /** What the video edit hides. An edit that only removes the delay of B-frames hides nothing. */
  hiddenVideoSec: number;
  hiddenVideoFrames: number;
}

export const editSeconds = (track: MovTrack | null) =>
  track?.editMediaTime && track.timescale ? track.editMediaTime / track.timescale : 0;

/**
 * The presentation starts with the first frame, so audio that plays before a delayed video is skipped.
 * A delay of the audio is not kept.
 */
export function audioEditSeconds({ videoTrack, audioTrack }: ParsedMovie): number {
  if (!audioTrack) return 0;
  return (
    editSeconds(audioTrack) + Math.max(0, (videoTrack?.editDelaySec ?? 0) - (audioTrack.editDelaySec ?? 0))
  );
}

export function editListInfo(movie: ParsedMovie): EditListInfo {
  const { videoTrack } = movie;
  const videoEditSec = editSeconds(videoTrack);
  const info = {
    videoEditSec,
    audioEditSec: audioEditSeconds(movie),
    hiddenVideoSec: 0,
    hiddenVideoFrames: 0,
  };
  if (!videoTrack || videoEditSec === 0) return info;

  const { editMediaTime = 0, timescale } = videoTrack;
  const times = compositionTimes(videoTrack);
  const hiddenVideoSec = (editMediaTime - earliest(times)) / timescale;
  if (hiddenVideoSec < HIDDEN_THRESHOLD_SEC) return info;
  return { ...info, hiddenVideoSec, hiddenVideoFrames: times.filter((time) => time < editMediaTime).length };
}

/** @public */
export const editListHidesFrames = (movie: ParsedMovie) => editListInfo(movie).hiddenVideoFrames > 0;
