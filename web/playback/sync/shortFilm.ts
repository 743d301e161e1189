import { isPositiveNumber } from "../../lib/numbers";

/** A 30-second spot is one, also with the frames that its export adds. */
const SHORT_FILM_SECONDS = 31;

/**
 * A film this short isn't corrected while it plays: catching up would skip a good part of it. Whoever starts it late
 * sees all of it, and ends late. A pause brings everybody to the same frame, and so does the rest between two rounds of
 * a loop, which also corrects a page that was hidden.
 */
export const isShortFilm = (duration: number | null | undefined): duration is number =>
  isPositiveNumber(duration) && duration <= SHORT_FILM_SECONDS;

/**
 * Whether a film takes over the loop of the one before. Whoever shows shot after shot has switched it on for all of them; a
 * long film would start again unasked.
 */
export const keepsLoop = isShortFilm;
