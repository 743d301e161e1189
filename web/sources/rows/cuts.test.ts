import { expect, it } from "vitest";
import { cutText, withCuts } from "./cuts";
import type { ReadyItem } from "./readyItem";

const cutsOf = (source: ReadyItem["source"], ...folders: string[]) => {
  const rows = folders.map((folder, modifiedAt) => ({
    item: {
      ...{ id: folder, folder, modifiedAt, source },
      name: "final.mp4",
      status: "ready",
      selectable: true,
    },
  })) as { item: ReadyItem }[];
  return withCuts(rows).map(({ item }) => [item.cut, item.newerExport]);
};

it.each(["local", "webrtc"] as const)("tells namesakes by where their folders differ (%s)", (source) => {
  const told = [["in A/exports"], ["in B/exports"], ["in old"]].map(([text]) => [text, undefined]);
  expect(cutsOf(source, "/A/exports", "/B/exports", "/B/old")).toEqual(told);
});

it("tells stored cuts of one film by their dates, also beside another client's", () => {
  expect(cutsOf("local", "/B", "/A", "/A")).toEqual([
    ["in B", undefined],
    [cutText({ modifiedAt: 1 }), "listed"],
    [cutText({ modifiedAt: 2 }), undefined],
  ]);
});
