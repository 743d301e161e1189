import { MIN_PAUSE_SEC } from "../container/followEdits";
import {
  compositionTimes,
  earliest,
  locatedSampleCount,
  type MovTrack,
  type ParsedMovie,
  trackSeconds,
} from "../container/sampleTable";
import { usualSampleDuration } from "./frameRates";

/** An edit that hides less than this is rounding. */
const HIDDEN_THRESHOLD_SEC = 0.0005;
/** A frame that an edit shows for less than this is hidden: edits end on the movie's timescale, often 1/600 s. */
const SHOWN_THRESHOLD_SEC = 0.002;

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

/** Whether a sample of this duration includes a pause: it lasts until the next one. */
export function includesPause(track: MovTrack, ticks: number): boolean {
  const pauseTicks = MIN_PAUSE_SEC * track.timescale;
  return ticks > pauseTicks && ticks > usualSampleDuration(track) + pauseTicks;
}

/** Whether the audio pauses or starts late. A player would wait for it, or lose the sync. */
export function audioHasPauses(movie: ParsedMovie): boolean {
  const { audioTrack } = movie;
  if (!audioTrack) return false;
  const longest = audioTrack.stts.reduce((ticks, { duration }) => Math.max(ticks, duration), 0);
  return audioStartSeconds(movie) > MIN_PAUSE_SEC || includesPause(audioTrack, longest);
}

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
  const { audioTrack } = movie;
  if (!audioTrack) return Infinity;
  return Math.min(trackSeconds(audioTrack), editEndSeconds(audioTrack)) - audioEditSeconds(movie);
}

/**
 * An editor can cut something out of the video without touching its media: the edit list then skips it. Returns each
 * part that plays on, as a movie of its own. Most films are one.
 */
export function shownParts(movie: ParsedMovie): ParsedMovie[] {
  const { videoTrack } = movie;
  if (!videoTrack?.edits) return [movie];
  return videoTrack.edits.map(({ start, end, shownAtSec }) => {
    const shown = { edits: undefined, editMediaTime: start, editEndTime: end, editDelaySec: shownAtSec };
    return { ...movie, videoTrack: { ...videoTrack, ...shown } };
  });
}

/** When a part of the movie is shown. */
export const partStartSeconds = (movie: ParsedMovie, part: ParsedMovie) =>
  (part.videoTrack?.editDelaySec ?? 0) - (movie.videoTrack?.editDelaySec ?? 0);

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
  const [first = movie, ...others] = shownParts(movie);
  const info = partInfo(first);
  const last = others.at(-1);
  return last
    ? { ...info, shownVideoSec: partStartSeconds(movie, last) + partInfo(last).shownVideoSec }
    : info;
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

export const editListHidesFrames = (movie: ParsedMovie) => editListInfo(movie).hiddenVideoFrames > 0;
