// An editor can cut something out of a film without touching its media: the edit list then skips it.
import type { MovTrack, ParsedMovie } from "./sampleTable";

/** People notice when the sound is further from its picture. */
const SYNC_TOLERANCE_SEC = 0.045;

/** A stretch of the presentation in which the media plays on. Between two there can be a gap. */
interface Stretch {
  startSec: number;
  endSec: number;
  /** How far the media is ahead of the presentation. */
  aheadSec: number;
}

/** Returns each stretch that the edit list shows, in order and as a movie of its own. Most films are one. */
export function shownParts(movie: ParsedMovie): ParsedMovie[] {
  const { videoTrack, audioTrack } = movie;
  if (!videoTrack?.edits) return [movie];
  const audio = audioTrack && stretchesOf(audioTrack);
  return stretchesOf(videoTrack).map((part) => ({
    ...movie,
    videoTrack: cutTo(part, videoTrack, part),
    audioTrack: audio && cutTo(part, audioTrack, stretchAt(audio, part.startSec)),
  }));
}

/** Whether the sound is cut where the picture plays on, so that no part would hold both in step. */
export function isSoundCutApart({ videoTrack, audioTrack }: ParsedMovie): boolean {
  if (!videoTrack || !audioTrack?.edits) return false;
  const [video, audio] = [stretchesOf(videoTrack), stretchesOf(audioTrack)];
  return audio.some(({ startSec, aheadSec }) => {
    const part = stretchAt(video, startSec);
    return Math.abs(aheadSec - stretchAt(audio, part.startSec).aheadSec) > SYNC_TOLERANCE_SEC;
  });
}

function stretchesOf({ edits, editMediaTime = 0, editDelaySec = 0, timescale }: MovTrack): Stretch[] {
  const shown = edits ?? [{ start: editMediaTime, end: Infinity, shownAtSec: editDelaySec }];
  return shown.map(({ start, end, shownAtSec }) => ({
    startSec: shownAtSec,
    endSec: shownAtSec + (end - start) / timescale,
    aheadSec: start / timescale - shownAtSec,
  }));
}

/** The stretch that plays at a time or, in a gap, the next. */
const stretchAt = (stretches: Stretch[], seconds: number) =>
  (stretches.find(({ endSec }) => endSec > seconds + SYNC_TOLERANCE_SEC) ?? stretches.at(-1)) as Stretch;

/** The track with nothing but what it plays, of `stretch`, from `startSec` to `endSec` of the presentation. */
function cutTo({ startSec, endSec }: Stretch, track: MovTrack, stretch: Stretch): MovTrack {
  const lateSec = stretch.startSec - startSec;
  // A start that is late by less is only rounded.
  const editDelaySec = lateSec > SYNC_TOLERANCE_SEC ? lateSec : 0;
  const ticksAt = (seconds: number) => Math.round((seconds + stretch.aheadSec) * track.timescale);
  return {
    ...track,
    edits: undefined,
    editDelaySec,
    editMediaTime: ticksAt(startSec + editDelaySec),
    editEndTime: ticksAt(endSec),
  };
}
