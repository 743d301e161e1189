import { expect, test } from "vitest";
import type { ViewerEntry } from "../../realtime/events/streams";
import { sharedStore } from "../../stores/sharedStore";
import { isOnlyViewer, streamViewerCountsAtom } from "./streamViewerCounts";

test.each<[who: string, viewers: Partial<ViewerEntry>[] | undefined, isOnly: boolean]>([
  ["nobody, as far as this page is told", undefined, false],
  ["nobody", [], true],
  ["somebody who still loads", [{ userId: "noel", state: "loading" }], true],
  ["somebody else", [{ userId: "noel", state: "playing" }], false],
])("who else has the picture: %s", (_who, viewers, isOnly) => {
  const count = { active: 0, total: 0, viewers: viewers as ViewerEntry[] };
  sharedStore.set(streamViewerCountsAtom, viewers ? { room: count } : {});
  expect(isOnlyViewer("room")).toBe(isOnly);
});
