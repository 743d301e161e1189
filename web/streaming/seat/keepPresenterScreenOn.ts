import { keepScreenOn, keepScreenOnFor, PAUSED_FILM_LIMIT_MS } from "../../platform/keepScreenOn";
import { damPlaybackStateAtom } from "../../playback/sync/playbackState";
import { presentationAtom, presentedSourceAtom } from "../../stores/presentation";
import { atom, sharedStore } from "../../stores/sharedStore";
import { playbackStateAtom } from "../store/streamingState";

const isFilmPausedAtom = atom((get) => {
  const presentation = get(presentationAtom);
  if (presentation.phase !== "live") return false;
  if (presentation.pipeline === "buffered") return get(damPlaybackStateAtom)?.isPlaying === false;
  return get(presentedSourceAtom)?.type === "file" && get(playbackStateAtom)?.isPlaying === false;
});

/**
 * A captured window would freeze for viewers when the screen goes dark. A film that stays paused may have been left
 * without a press of Stop. Returns the release function.
 */
export function keepPresenterScreenOn(): () => void {
  let release = () => {};
  const follow = () => {
    const former = release;
    release = sharedStore.get(isFilmPausedAtom) ? keepScreenOnFor(PAUSED_FILM_LIMIT_MS).end : keepScreenOn();
    former();
  };
  const unsubscribe = sharedStore.sub(isFilmPausedAtom, follow);
  follow();
  return () => {
    unsubscribe();
    release();
  };
}
