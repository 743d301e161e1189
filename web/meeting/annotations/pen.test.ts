import { expect, it } from "vitest";
import { DrawingGeometry } from "./drawingGeometry";
import { Pen } from "./pen";

/** Its picture lies between bars of 100 px on the left and the right. */
const VIDEO = {
  videoWidth: 2000,
  videoHeight: 1000,
  getBoundingClientRect: () => ({ left: 20, top: 0, width: 1200, height: 500 }) as DOMRect,
};

it.each([
  ["a click draws nothing", [200], []],
  ["a point too near the last one is dropped", [200, 200.5, 300], [[0.1, 0.2]]],
  [
    "a line is split where it crosses a bar",
    [300, 200, 50, 400, 600],
    [
      [0.2, 0.1],
      [0.3, 0.5],
    ],
  ],
  ["a line that ends on a bar keeps its part on the picture", [900, 1000, 1150], [[0.8, 0.9]]],
])("%s", (_name, lefts, expected) => {
  const lines: number[][] = [];
  const pen = new Pen((points) => lines.push(points.map(({ x }) => x)));
  const [first, ...rest] = lefts.map((left) => DrawingGeometry.toNormalized(20 + left, 50, VIDEO));
  if (first) pen.press(first, 1);
  for (const point of rest) pen.move(point);
  pen.release();
  expect(lines).toEqual(expected);
});

it.each([
  ["a straight line keeps its ends", "0,0 1,0.001 2,0", "0,0 2,0"],
  ["corners stay", "0,0 1,0 2,0 2,1 2,2", "0,0 2,0 2,2"],
  ["a point beyond the end is measured from the end", "0,0 3,0 1,0", "0,0 3,0 1,0"],
  ["a closed line", "0,0 1,0 1,1 0,0", "0,0 1,0 1,1 0,0"],
  ["two points", "0,0 0,0", "0,0 0,0"],
])("simplifies a line: %s", (_name, line, expected) => {
  const points = line.split(" ").map((pair) => {
    const [x = 0, y = 0] = pair.split(",").map(Number);
    return { x, y };
  });
  expect(
    DrawingGeometry.simplifyStroke(points)
      .map(({ x, y }) => `${x},${y}`)
      .join(" "),
  ).toBe(expected);
});
