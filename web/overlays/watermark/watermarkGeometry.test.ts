import { expect, it } from "vitest";
import { computeVideoContentRect } from "./useVideoContentRect";
import { scaleThumbnailWatermarkFont, stageWatermarkFont, watermarkTextBox } from "./watermarkGeometry";

const placed = (left: number, top: number, width: number, height: number) => ({
  getBoundingClientRect: () => ({ left, top, width, height }) as DOMRect,
});

it.each<[rule: string, picture: [number, number], element: [number, number, number, number], number[]]>([
  ["bars above and below", [1920, 1080], [10, 20, 400, 400], [0, 87.5, 400, 225]],
  ["bars beside a portrait picture", [1080, 1920], [10, 20, 320, 160], [115, 0, 90, 160]],
  ["an element that lies apart from its container", [1600, 900], [42, 28, 160, 90], [32, 8, 160, 90]],
  ["no picture yet: the whole container", [0, 0], [42, 28, 160, 90], [0, 0, 500, 300]],
])("finds the drawn video: %s", (_rule, [videoWidth, videoHeight], element, [x, y, width, height]) => {
  const video = { ...placed(...element), videoWidth, videoHeight };
  expect(computeVideoContentRect(video, placed(10, 20, 500, 300))).toEqual({ x, y, width, height });
});

it.each([
  [
    { x: 0.2, y: 0.1 },
    { left: "20%", right: "10%", top: "10%", translate: "0 0", textAlign: "left" },
  ],
  [
    { x: 0.75, y: 0.85 },
    { left: "10%", right: "25%", top: "85%", translate: "0 -100%", textAlign: "right" },
  ],
  [
    { x: 0.5, y: 0.5 },
    { left: "10%", right: "10%", top: "50%", translate: "0 -50%", textAlign: "center" },
  ],
])("lets the text grow into the video from %o", (position, box) => {
  expect(watermarkTextBox(position)).toEqual(box);
});

it("scales the text of a small video with its height", () => {
  expect(scaleThumbnailWatermarkFont("large", 225)).toEqual({ fontSize: 22.5, lineHeight: 33.75 });
});

it("keeps a stage's text at its size, but smaller on a phone", () => {
  const heights = [undefined, 2160, 390, 192];
  expect(heights.map((height) => stageWatermarkFont("small", height).fontSize)).toEqual([24, 24, 24, 12]);
});
