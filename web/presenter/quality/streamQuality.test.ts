import { expect, it } from "vitest";
import { automaticOutput, presetBitrate } from "./streamQuality";

it.each<[string, Parameters<typeof automaticOutput>[0], number?]>([
  ["1080p at nearly 60", { sourceWidth: 1920, sourceHeight: 1080, sourceFps: 59.94 }, 4_500_000],
  ["a small picture", { sourceWidth: 1280, sourceHeight: 720, sourceFps: 30 }, 4_000_000],
  ["a small picture at 50", { sourceWidth: 1024, sourceHeight: 768, sourceFps: 50 }, 6_000_000],
  ["4K at 24", { sourceWidth: 3840, sourceHeight: 2160, sourceFps: 24 }, 12_000_000],
  [
    "a rate that the engine recommends",
    { sourceWidth: 1920, sourceHeight: 1080, sourceFps: 30, recommendedBitrate: 9_000_000 },
    9_000_000,
  ],
  ["a small film", { type: "file", sourceWidth: 540, sourceHeight: 960, sourceFps: 25 }, 4_000_000],
  ["a window that is still too small", { sourceWidth: 600, sourceHeight: 400, sourceFps: 30 }, undefined],
  ["an unknown frame rate", { sourceWidth: 1920, sourceHeight: 1080 }, undefined],
])("sends %s", (_name, source, bitrate) => {
  const output = automaticOutput(source);
  expect(output?.bitrate).toBe(bitrate);
  expect(output?.width).toBe(bitrate && source?.sourceWidth);
});

it("reads the preset of each class", () => {
  expect(presetBitrate("4k", 30, "high")).toBe(16_000_000);
  expect(presetBitrate("720p", 60, "low")).toBe(1_500_000);
});
