import {
  compositionTimes,
  earliest,
  locatedSampleCount,
  type MovTrack,
  type ParsedMovie,
  trackSeconds,
} from "../container/sampleTable";
import { shownParts } from "../container/shownParts";

/** An edit that hides less than this is rounding. */
const HIDDEN_THRESHOLD_SEC = 0.0005;
/** A frame that an edit shows for less than this is hidden: edits end on the movie's timescale, often 1/600 s. */
const SHOWN_THRESHOLD_SEC = 0.002;

const LATE_START_SEC = 0.1;

export interface EditListInfo {
  /** The media time at which each track's presentation starts. */
  videoEditSec: number;
  audioEditSec: number;
  /** What the first video edit hides before it. One that only removes the delay of B-frames hides nothing. */
  hiddenVideoSec: number;
  hiddenVideoFrames: number;
  /** How long the video is, as presented. */
  shownVideoSec: number;
  /** Frames behind the end of that edit that a copy would have to keep, because shown ones refer to them. */
  trailingVideoFrames: number;
}

export const editSeconds = (track: MovTrack | null) =>
  track?.editMediaTime && track.timescale ? track.editMediaTime / track.timescale : 0;

/** When the audio starts: below 0 when it plays before the first frame is shown. */
function audioStartSeconds({ videoTrack, audioTrack }: ParsedMovie): number {
  if (!audioTrack || !videoTrack?.timescale) return 0;
  const { editDelaySec = 0, editMediaTime = 0, timescale } = videoTrack;
  // Without an edit list, the reordering of B-frames alone delays the video.
  const lateTicks = Math.max(0, earliest(compositionTimes(videoTrack)) - editMediaTime);
  return (audioTrack.editDelaySec ?? 0) - editDelaySec - lateTicks / timescale;
}

/** Whether the audio starts so late that a player would wait for it, or skip what comes before. */
export const audioStartsLate = (movie: ParsedMovie) => audioStartSeconds(movie) > LATE_START_SEC;

/** How long the audio plays before the first frame is shown. */
export const audioLeadSeconds = (movie: ParsedMovie) => Math.max(0, -audioStartSeconds(movie));

/**
 * The media time of the audio at the first frame, with which the presentation starts: audio that plays before it is
 * skipped. Below 0 when the audio starts later.
 */
export const audioEditSeconds = (movie: ParsedMovie) =>
  editSeconds(movie.audioTrack) - audioStartSeconds(movie);

/** When the audio ends. Infinite for a film without any: nothing has to fill it up. */
export function audibleSeconds(movie: ParsedMovie): number {
  const secondsOf = (part: ParsedMovie) =>
    part.audioTrack
      ? Math.min(trackSeconds(part.audioTrack), editEndSeconds(part.audioTrack)) - audioEditSeconds(part)
      : Infinity;
  return shownParts(movie).reduce((sum, part) => sum + secondsOf(part), 0);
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
  const parts = shownParts(movie).map(partInfo);
  const shownVideoSec = parts.reduce((sum, part) => sum + part.shownVideoSec, 0);
  return { ...(parts[0] as EditListInfo), shownVideoSec };
}

function partInfo(movie: ParsedMovie): EditListInfo {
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
