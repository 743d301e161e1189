import { expect, it } from "vitest";
import { orderRows } from "./cuts";
import type { ReadyItem } from "./readyItem";

it("names the folder of a film from where it differs from those of its namesakes", () => {
  const rowIn = (folder: string) => ({
    item: { id: folder, folder, name: "final.mp4", status: "ready", source: "webrtc", selectable: true },
  });
  const rows = ["/A/exports", "/B/exports", "/B/old"].map(rowIn) as { item: ReadyItem }[];
  expect(orderRows(rows).map(({ item }) => item.cut)).toEqual(["in A/exports", "in B/exports", "in old"]);
});
