import { expect, it } from "vitest";
import { letterbox } from "./previewThumbnail";

it.each([
  [1920, 1080, { x: 4, y: 0, width: 213, height: 120 }],
  [1080, 1920, { x: 76, y: 0, width: 68, height: 120 }],
  [100, 50, { x: 0, y: 5, width: 220, height: 110 }],
])("fits %i by %i into a thumbnail", (width, height, picture) => {
  expect(letterbox(width, height)).toEqual(picture);
});
