import { expect, test } from "vitest";
import type { ViewerEntry } from "../../realtime/events/streams";
import { sharedStore } from "../../stores/sharedStore";
import { isOnlyViewer, streamViewerCountsAtom } from "./streamViewerCounts";

test.each<[who: string, total: number | undefined, viewers: Partial<ViewerEntry>[], isOnly: boolean]>([
  ["nobody, as far as this page is told", undefined, [], false],
  ["nobody", 0, [], true],
  ["somebody who still loads", 1, [{ userId: "noel", state: "loading" }], true],
  ["somebody else", 1, [{ userId: "noel", state: "playing" }], false],
  ["somebody who is counted but not listed", 1, [], false],
])("who else has the picture: %s", (_who, total, viewers, isOnly) => {
  const count = { active: 0, total: total ?? 0, viewers: viewers as ViewerEntry[] };
  sharedStore.set(streamViewerCountsAtom, total === undefined ? {} : { room: count });
  expect(isOnlyViewer("room")).toBe(isOnly);
});
