import { expect, it } from "vitest";
import { drawingEvents, MAX_STROKE_POINTS, StrokeRecord } from "./drawing";

const point = { x: 0.1, y: 0.7, timestamp: 5 };
const line = { id: "a", points: [point, point], ttl: 10_000, createdAt: 1 };

it.each([
  ["no id", { id: undefined }],
  ["no points", { points: undefined }],
  ["an empty list of points", { points: [] }],
  ["a point that is no number", { points: [point, { x: null, y: 0 }] }],
  ["an infinite point", { points: [point, { x: Number.POSITIVE_INFINITY, y: 0 }] }],
  ["a lifetime that is no number", { ttl: "10" }],
])("drops a record with %s and keeps the others", (_name, fault) => {
  const { strokes } = drawingEvents.toPage["sync-strokes"].parse({ strokes: [{ ...line, ...fault }, line] });
  expect(strokes).toMatchObject([line]);
});

it("caps what would stall a redraw", () => {
  const huge = { ...line, points: Array(9000).fill(point), text: "x".repeat(999), fontSize: 1e6 };
  const { points, text, fontSize } = StrokeRecord.parse(huge);
  expect([points.length, text?.length, fontSize]).toEqual([MAX_STROKE_POINTS, 200, undefined]);
});
