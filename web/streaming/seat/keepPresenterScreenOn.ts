import { combineEnds } from "../../lib/combineEnds";
import { keepScreenOn, keepScreenOnFor, PAUSED_FILM_LIMIT_MS } from "../../platform/keepScreenOn";
import { presentedFilmAtom } from "../../playback/publisher/presentedFilm";
import { atom, followAtom } from "../../stores/sharedStore";

const isFilmPausedAtom = atom((get) => {
  const state = get(presentedFilmAtom)?.state;
  return state === "paused" || state === "ended";
});

/**
 * A captured window would freeze for viewers when the screen goes dark. A film that stays paused may have been left
 * without a press of Stop. Returns the release function.
 */
export function keepPresenterScreenOn(): () => void {
  let release = () => {};
  const unfollow = followAtom(isFilmPausedAtom, (isPaused) => {
    const former = release;
    release = isPaused ? keepScreenOnFor(PAUSED_FILM_LIMIT_MS).end : keepScreenOn();
    former();
  });
  return combineEnds(unfollow, () => release());
}
