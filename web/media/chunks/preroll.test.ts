import { expect, test } from "vitest";
import { runs, testMovie, testTrack } from "../../../local/media/testTrack";
import { planChunks } from "./planChunks";
import { assignPreroll, closedGopKeyframes } from "./preroll";

test.each([
  [100, true, [undefined, 0, 50, 100, 150]],
  [190, false, [undefined, undefined, undefined, undefined, undefined]],
])("open GOPs at %d Mbit/s keep all their frames in chunks: %s", (megabits, isWhole, prerolls) => {
  const keyframeSamples = [0, 50, 100, 150, 200];
  // The frame behind each keyframe is shown before it.
  const ctts = keyframeSamples.flatMap(() => runs([1, 2000], [1, 0], [48, 1000]));
  const track = testTrack({
    keyframeSamples,
    ctts,
    stsz: new Uint32Array(250).fill((megabits * 1_000_000) / 8 / 25),
  });
  const plan = planChunks(testMovie(track), 1, { offset: 992, headerSize: 8 });
  expect(assignPreroll(plan, keyframeSamples, [0, ...closedGopKeyframes(track)], track.stsz)).toBe(isWhole);
  expect(plan.map(({ prerollSampleStart }) => prerollSampleStart)).toEqual(prerolls);
});
