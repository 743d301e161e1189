import { createElement } from "react";
import { renderToString } from "react-dom/server";
import { expect, it } from "vitest";
import { progressiveSeekHandlerAtom, useProgressiveSeek } from "./progressiveSeek";
import { sharedStore } from "./sharedStore";

function Player({ assetId }: { assetId?: string }) {
  return useProgressiveSeek(assetId) ? "segmenter" : "none";
}

it("offers the segmenter only to a player of a file that it uploads, also while that waits", () => {
  sharedStore.set(progressiveSeekHandlerAtom, {
    assetId: "own",
    handler: async () => ({ localPosition: 0 }),
  });
  sharedStore.set(progressiveSeekHandlerAtom, {
    assetId: "later",
    handler: async () => ({ localPosition: 0 }),
  });
  const offered = ["own", "other", undefined].map((assetId) =>
    renderToString(createElement(Player, { assetId })),
  );
  expect(offered).toEqual(["segmenter", "none", "none"]);
});
