import { isPositiveNumber } from "../../lib/numbers";

export type TimeRange = [start: number, end: number];

export const toTimeRanges = (ranges: TimeRanges): TimeRange[] =>
  Array.from({ length: ranges.length }, (_, index) => [ranges.start(index), ranges.end(index)]);

/** Whether one buffered range holds `time` and at least `aheadSeconds` after it. */
export const isBufferedAt = (element: HTMLMediaElement, time: number, aheadSeconds = 0): boolean =>
  toTimeRanges(element.buffered).some(([start, end]) => start <= time && time + aheadSeconds <= end);

export const lastBufferedEnd = ({ buffered }: Pick<HTMLMediaElement, "buffered">): number | null =>
  toTimeRanges(buffered).at(-1)?.[1] ?? null;

/** The latest time that the element can be sent to, or null while that is unknown. */
export function seekableEnd(element: HTMLMediaElement): number | null {
  return [toTimeRanges(element.seekable).at(-1)?.[1], element.duration].find(isPositiveNumber) ?? null;
}

/** `HTMLMediaElement.readyState`. The browser's own constants do not exist outside a DOM. */
export const ReadyState = { NOTHING: 0, METADATA: 1, CURRENT_DATA: 2, FUTURE_DATA: 3 } as const;

/** `NETWORK_EMPTY` or `NETWORK_NO_SOURCE`: the element has nothing to load, and would wait for data for ever. */
export const lacksSource = ({ networkState }: HTMLMediaElement): boolean =>
  networkState === 0 || networkState === 3;

/** The element is playing and has the data to go on. */
export const isAdvancing = (element: HTMLMediaElement): boolean =>
  !element.paused && !element.seeking && element.readyState >= ReadyState.FUTURE_DATA;

/**
 * Returns the seconds that are buffered past the playhead, or 0 when no range holds it. A range that starts at
 * most `toleranceSeconds` after the playhead counts as holding it.
 */
export function bufferedAhead({ buffered, currentTime }: HTMLMediaElement, toleranceSeconds = 0): number {
  const range = toTimeRanges(buffered).find(
    ([start, end]) => start <= currentTime + toleranceSeconds && currentTime < end,
  );
  return range ? range[1] - currentTime : 0;
}
