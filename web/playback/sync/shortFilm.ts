import { isPositiveNumber } from "../../lib/numbers";

/** A 30-second spot is one, also with the frames that its export adds. */
const SHORT_FILM_SECONDS = 31;

/** In a loop, a rest between its rounds brings viewers of a film this short to the same frame. */
export const isShortFilm = (duration: number | null | undefined): duration is number =>
  isPositiveNumber(duration) && duration <= SHORT_FILM_SECONDS;

/**
 * Whether a film takes over the loop of the one before. Whoever shows shot after shot has switched it on for all of them; a
 * long film would start again unasked.
 */
export const keepsLoop = isShortFilm;
