import type { KeyboardEvent } from "react";
import { clamp } from "../../../lib/numbers";

export const STEP_SECONDS = 0.1;
const LEAST_PAGE_SECONDS = 10;
const PAGES = 20;

/** Where a key leads from a position of the film; null for any other key. */
export function positionByKey(
  { key, shiftKey }: Pick<KeyboardEvent, "key" | "shiftKey">,
  from: number,
  duration: number,
): number | null {
  const step = STEP_SECONDS * (shiftKey ? 10 : 1);
  const page = Math.max(LEAST_PAGE_SECONDS, duration / PAGES);
  const moves: Record<string, number | undefined> = {
    ArrowLeft: -step,
    ArrowDown: -step,
    ArrowRight: step,
    ArrowUp: step,
    PageDown: -page,
    PageUp: page,
    Home: Number.NEGATIVE_INFINITY,
    End: Number.POSITIVE_INFINITY,
  };
  const move = moves[key];
  return move === undefined ? null : clamp(from + move, 0, duration);
}
