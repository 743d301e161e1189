// An editor can cut something out of a film without touching its media: the edit list then skips it.
import type { MovTrack, ParsedMovie } from "./sampleTable";

/** People notice when the sound is further from its picture. */
const SYNC_TOLERANCE_SEC = 0.045;

/** A stretch of the presentation in which the media plays on. */
interface Stretch {
  startSec: number;
  /** How far the media is ahead of the presentation. */
  aheadSec: number;
}

/** Returns each stretch that the edit list shows, in order and as a movie of its own. Most films are one. */
export function shownParts(movie: ParsedMovie): ParsedMovie[] {
  const { videoTrack, audioTrack } = movie;
  if (!videoTrack?.edits) return [movie];
  const audio = audioTrack && stretchesOf(audioTrack);
  return stretchesOf(videoTrack).map(({ startSec }, index) => {
    const { start = 0, end = 0 } = videoTrack.edits?.[index] ?? {};
    const lengthSec = (end - start) / videoTrack.timescale;
    return {
      ...movie,
      videoTrack: withEdit(videoTrack, start / videoTrack.timescale, lengthSec),
      audioTrack: audio && withEdit(audioTrack, startSec + stretchAt(audio, startSec).aheadSec, lengthSec),
    };
  });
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

function stretchesOf({ edits, editMediaTime = 0, timescale }: MovTrack): Stretch[] {
  let startSec = 0;
  return (edits ?? [{ start: editMediaTime, end: Infinity }]).map(({ start, end }) => {
    const stretch = { startSec, aheadSec: start / timescale - startSec };
    startSec += (end - start) / timescale;
    return stretch;
  });
}

const stretchAt = (stretches: Stretch[], seconds: number): Stretch =>
  stretches.findLast(({ startSec }) => startSec < seconds + SYNC_TOLERANCE_SEC) ?? {
    startSec: 0,
    aheadSec: 0,
  };

const withEdit = (track: MovTrack, startSec: number, lengthSec: number): MovTrack => ({
  ...track,
  edits: undefined,
  editDelaySec: 0,
  editMediaTime: Math.round(startSec * track.timescale),
  editEndTime: Math.round((startSec + lengthSec) * track.timescale),
});
