import { expect, test } from "vitest";
import { foldShortSegments, oversizedSegmentsToPatch } from "./segmentRepairs";

test.each([
  [[2, 0.8, 3, 2], 9, "ab 2.8,c 3,d 2"],
  [[1.2, 1], 9, "ab 2.2"],
  [[1.5], 9, undefined],
  [[2, 0.8], 1, undefined],
])("folds %j under a cap of %d bytes", async (durations, cap, expected) => {
  const segments = durations.map((seconds, i) => ({
    filename: "",
    seconds,
    blob: new Blob(["abcd".charAt(i)]),
  }));
  const folded = foldShortSegments(segments, 2, cap)?.map(
    async (one) => `${await one.blob.text()} ${one.seconds}`,
  );
  expect(folded && (await Promise.all(folded)).join()).toBe(expected);
});

test.each([
  [10, 1],
  [100, 5],
  [300, 12],
])("of %d segments at most %d are patched", (count, most) => {
  const sizes = (oversized: number) =>
    Array.from({ length: count }, (_, index) => (index < oversized ? 2 : 1));
  expect(oversizedSegmentsToPatch(sizes(most), 1)).toHaveLength(most);
  expect(oversizedSegmentsToPatch(sizes(most + 1), 1)).toBeUndefined();
});
