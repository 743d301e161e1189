import {
  compositionTimes,
  earliest,
  locatedSampleCount,
  type MovTrack,
  type ParsedMovie,
  trackSeconds,
} from "../container/sampleTable";

/** An edit that hides less than this is rounding. */
const HIDDEN_THRESHOLD_SEC = 0.0005;
/** A frame that an edit shows for less than this is hidden: edits end on the movie's timescale, often 1/600 s. */
const SHOWN_THRESHOLD_SEC = 0.002;

export interface EditListInfo {
  /** The media time at which each track's presentation starts. */
  videoEditSec: number;
  audioEditSec: number;
  /** What the video edit hides. An edit that only removes the delay of B-frames hides nothing. */
  hiddenVideoSec: number;
  hiddenVideoFrames: number;
  /** How long the video is, as presented. */
  shownVideoSec: number;
  /** Frames behind the end of the edit that a copy would have to keep, because shown ones refer to them. */
  trailingVideoFrames: number;
}

export const editSeconds = (track: MovTrack | null) =>
  track?.editMediaTime && track.timescale ? track.editMediaTime / track.timescale : 0;

/**
 * How long the audio plays before the first frame is shown. Without an edit list, the reordering of B-frames alone
 * delays the video.
 */
export function audioLeadSeconds({ videoTrack, audioTrack }: ParsedMovie): number {
  if (!audioTrack || !videoTrack?.timescale) return 0;
  const { editDelaySec = 0, editMediaTime = 0, timescale } = videoTrack;
  const lateTicks = Math.max(0, earliest(compositionTimes(videoTrack)) - editMediaTime);
  return Math.max(0, editDelaySec + lateTicks / timescale - (audioTrack.editDelaySec ?? 0));
}

/**
 * The media time at which the audio starts. The presentation starts with the first frame, so audio that plays
 * before it is skipped. A delay of the audio is not kept.
 */
export const audioEditSeconds = (movie: ParsedMovie) =>
  editSeconds(movie.audioTrack) + audioLeadSeconds(movie);

/** How long the presentation has audio. Infinite for a film without any: nothing has to fill it up. */
export function audibleSeconds(movie: ParsedMovie): number {
  const { audioTrack } = movie;
  return audioTrack ? presentedSeconds(audioTrack, audioEditSeconds(movie)) : Infinity;
}

const presentedSeconds = (track: MovTrack, hiddenSec: number) =>
  Math.min(trackSeconds(track) - hiddenSec, editEndSeconds(track) - editSeconds(track));

const editEndSeconds = ({ editEndTime = Infinity, timescale }: MovTrack) => editEndTime / (timescale || 1);

/** Media time from which on the edit list shows no further frame. */
const shownEndTime = ({ editEndTime = Infinity, timescale }: MovTrack) =>
  editEndTime - SHOWN_THRESHOLD_SEC * timescale;

/** The number of samples up to the last that is shown. */
export function shownSampleCount(track: MovTrack): number {
  const located = locatedSampleCount(track);
  if (track.editEndTime === undefined) return located;
  const end = shownEndTime(track);
  return (
    compositionTimes(track)
      .subarray(0, located)
      .findLastIndex((time) => time < end) + 1
  );
}

export function editListInfo(movie: ParsedMovie): EditListInfo {
  const { videoTrack } = movie;
  const info: EditListInfo = {
    videoEditSec: editSeconds(videoTrack),
    audioEditSec: audioEditSeconds(movie),
    hiddenVideoSec: 0,
    hiddenVideoFrames: 0,
    shownVideoSec: videoTrack ? presentedSeconds(videoTrack, 0) : 0,
    trailingVideoFrames: 0,
  };
  if (!videoTrack || videoTrack.editMediaTime === undefined) return info;

  const { editMediaTime, timescale } = videoTrack;
  const times = compositionTimes(videoTrack).subarray(0, shownSampleCount(videoTrack));
  const shownEnd = shownEndTime(videoTrack);
  info.trailingVideoFrames = times.filter((time) => time >= shownEnd).length;
  const hiddenVideoSec = (editMediaTime - earliest(times)) / timescale;
  if (hiddenVideoSec < HIDDEN_THRESHOLD_SEC) return info;
  return {
    ...info,
    hiddenVideoSec,
    hiddenVideoFrames: times.filter((time) => time < editMediaTime).length,
    shownVideoSec: presentedSeconds(videoTrack, hiddenVideoSec),
  };
}

/** @public */
export const editListHidesFrames = (movie: ParsedMovie) => editListInfo(movie).hiddenVideoFrames > 0;
