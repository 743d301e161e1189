import { expect, it } from "vitest";
import { StrokeRecord } from "../../../realtime/events/drawing";
import { normalizeCommitStrokes, normalizeCommitTexts } from "./annotationCommit";

const stroke = (fields: object) =>
  StrokeRecord.parse({ id: "1", ttl: 0, createdAt: 0, points: [{ x: 0, y: 0 }], ...fields });
const points = (count: number) => Array.from({ length: count }, (_, index) => ({ x: index / count, y: 0.5 }));

it("caps a drawing as the service does, and keeps each line's ends", () => {
  const lines = Array.from({ length: 60 }, () => stroke({ points: points(500) }));
  const commit = normalizeCommitStrokes([stroke({ kind: "text", text: "Note" }), stroke({}), ...lines]);
  expect(commit).toHaveLength(50);
  expect(commit[0]?.points).toHaveLength(120);
  expect([commit[0]?.points[0], commit[0]?.points.at(-1)]).toEqual([
    [0, 0.5],
    [0.998, 0.5],
  ]);
});

it("sends texts and colours in the one form that review tools know", () => {
  const text = stroke({ kind: "text", text: "Note", color: "rgb(1, 2, 3)", points: [{ x: 0.123456, y: 1 }] });
  expect(normalizeCommitTexts([text, stroke({ points: points(2) })])).toEqual([
    { text: "Note", color: "#FF5733", x: 0.1235, y: 1, size: 0.04 },
  ]);
  expect(normalizeCommitStrokes([stroke({ color: "#00ff7F", points: points(2) })])[0]?.color).toBe("#00ff7F");
});
