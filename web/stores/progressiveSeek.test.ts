import { expect, it } from "vitest";
import { progressiveSeekHandlerAtom, progressiveSeekOf } from "./progressiveSeek";
import { sharedStore } from "./sharedStore";

it("offers the segmenter only for a file that this page uploads, also while that waits", () => {
  const handler = async () => ({ localPosition: 0 });
  for (const assetId of ["own", "later"]) sharedStore.set(progressiveSeekHandlerAtom, { assetId, handler });
  const offered = ["own", "other", undefined].map((assetId) => progressiveSeekOf(sharedStore.get, assetId));
  expect(offered).toEqual([handler, null, null]);
});
