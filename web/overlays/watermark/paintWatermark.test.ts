import { expect, test, vi } from "vitest";
import { paintWatermark, watermarkSizes } from "./paintWatermark";

test.each([
  [360, [12, 20, 14, 1]],
  [720, [17, 33, 20, 1]],
  [1440, [35, 67, 40, 1]],
  [2160, [52, 100, 60, 2]],
])("sizes letters, margin, lines and outline for a video of %i rows", (height, sizes) => {
  const { fontSize, margin, lineStep, outline } = watermarkSizes(height, { fontSize: 12, margin: 20 });
  expect([fontSize, margin, lineStep, outline]).toEqual(sizes);
});

function paint(textLines: string[]): unknown[][] {
  const calls: unknown[][] = [];
  const note = (...call: unknown[]) => calls.push(call);
  const context = { strokeText: () => {}, fillText: note, drawImage: note };
  const region = { x: 4, y: 0, width: 1280, height: 720 };
  const minimums = { fontSize: 12, margin: 20 };
  paintWatermark(context as never, region, { textLines, bitmap: "image" as never }, minimums);
  return calls;
}

test("paints the time under the lines, and the image on top", () => {
  vi.useFakeTimers({ now: Date.parse("2025-03-04T20:07:00Z") });
  expect(paint(["Noel", "", "noel@example.com"])).toEqual([
    ["Noel", 37, 33],
    ["noel@example.com", 37, 53],
    [expect.stringMatching(/^Mar 4, 2025, \d+:07\s[AP]M \S+$/), 37, 73],
    ["image", 4, 0, 1280, 720],
  ]);
  expect(paint([])).toEqual([["image", 4, 0, 1280, 720]]);
  vi.useRealTimers();
});
