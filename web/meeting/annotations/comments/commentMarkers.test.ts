import { expect, it } from "vitest";
import { groupAnnotationMarkers } from "./commentMarkers";

it("groups comments that share a place, and leaves out those behind the end", () => {
  const comments = [60, 10, 61, 9.95, 0].map((mediaTimeSec) => ({
    id: String(mediaTimeSec),
    mediaTimeSec,
    attachments: [],
  }));
  const groups = groupAnnotationMarkers(comments, 60);
  expect(groups.map(({ percent, annotations }) => [percent, annotations.map(({ id }) => id)])).toEqual([
    [0, ["0"]],
    [16.5, ["10", "9.95"]],
    [100, ["60"]],
  ]);
  expect(groupAnnotationMarkers(comments, 0)).toEqual([]);
});
