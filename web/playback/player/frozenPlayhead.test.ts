// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FrozenPlayheadUnfreeze, watchFrozenPlayhead } from "./frozenPlayhead";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** An element that claims to play at 3 s. Returns the times, in ms from now, at which it was re-seeked. */
function reseeks(
  forMs: number,
  { bufferedEnd = 3.6, moves = false, ...state }: Record<string, number | boolean>,
) {
  const startedAt = performance.now();
  const times: number[] = [];
  const buffered = { length: 1, start: () => 0, end: () => bufferedEnd };
  const video = Object.assign(new EventTarget(), { buffered, readyState: 4, playbackRate: 1, ...state });
  Object.defineProperty(video, "currentTime", {
    get: () => 3 + (moves ? (performance.now() - startedAt) / 1e6 : 0),
    set: () => times.push(performance.now() - startedAt),
  });
  let last: FrozenPlayheadUnfreeze | undefined;
  const stop = watchFrozenPlayhead(
    () => video as unknown as HTMLMediaElement,
    (unfreeze) => {
      last = unfreeze;
    },
    () => last,
  );
  video.dispatchEvent(new Event("playing"));
  vi.advanceTimersByTime(forMs);
  stop();
  expect(vi.getTimerCount()).toBe(0);
  return times;
}

test.each<[rule: string, state: Record<string, number | boolean>, times: number[]]>([
  ["is re-seeked once it has settled, and at the same position only every 5 s", {}, [500, 5500]],
  ["that moves is left alone", { moves: true }, []],
  ["with too little data is left alone", { bufferedEnd: 3.4 }, []],
  ["that is seeking is left alone", { seeking: true }, []],
])("a playhead %s", (_rule, state, times) => expect(reseeks(6000, state)).toEqual(times));

test("nothing is sought while the page is hidden", () => {
  vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  expect(reseeks(6000, {})).toEqual([]);
});
