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

export function editListInfo({ videoTrack, audioTrack }: ParsedMovie): EditListInfo {
  const videoEditSec = editSeconds(videoTrack);
  const info = {
    videoEditSec,
    audioEditSec: editSeconds(audioTrack),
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

export const editListHidesFrames = (movie: ParsedMovie) => editListInfo(movie).hiddenVideoFrames > 0;
