import { expect, test } from "vitest";
import { testTrack } from "../../../local/media/testTrack";
import { followEdits } from "./followEdits";
import { decodeTime, type MediaEdit, type MovTrack, sampleCount, sampleOffsetsRange } from "./sampleTable";

/** Shown from `shownAtSec` on. */
const edit = (shownAtSec: number, startSec: number, endSec: number): MediaEdit => ({
  shownAtSec,
  start: startSec * 25_000,
  end: endSec * 25_000,
});

/** "50-75@60" stands for the media's samples 50 to 74, of which the first is heard when 60 samples would have been. */
function describeHeard(track: MovTrack): string {
  const offsets = Array.from(sampleOffsetsRange(track, 0, sampleCount(track)));
  const stretches: { first: number; next: number; at: number }[] = [];
  for (const [index, offset] of offsets.entries()) {
    const [sample, at] = [(offset - 1000) / 100, decodeTime(track, index) / 1000];
    const last = stretches.at(-1);
    if (last?.next === sample && at - last.at === sample - last.first) last.next++;
    else stretches.push({ first: sample, next: sample + 1, at });
  }
  return stretches.map(({ first, next, at }) => `${first}-${next}@${at}`).join(" ");
}

test.each<[rule: string, edits: MediaEdit[], heard: string]>([
  ["what lies between two edits isn't heard", [edit(0, 0, 4), edit(4, 5, 8)], "0-100@0 125-200@100"],
  ["nor what is muted", [edit(0, 0, 4), edit(6, 6, 8)], "0-100@0 150-200@150"],
  ["a pause without media", [edit(0, 0, 4), edit(6, 4, 8)], "0-100@0 100-200@150"],
  [
    "a stretch from before, and one behind the end",
    [edit(0, 6, 8), edit(2, 1, 2), edit(3, 11, 12)],
    "0-200@0 25-50@200",
  ],
  [
    "edits that end inside a sample don't add up",
    [edit(0, 0, 1.015), edit(1.015, 2, 3.015), edit(2.03, 4, 5.015), edit(3.045, 6, 7)],
    "0-25@0 50-75@25 99-125@50 150-175@76",
  ],
])("%s", (_rule, edits, heard) => {
  const track = testTrack({ handlerType: "soun" });
  expect(describeHeard(followEdits(track, edits))).toBe(heard);
  const compact = { uniformSampleSize: 100, totalSampleCount: 250 };
  const lists = { stsz: new Uint32Array(), sampleOffsets: new Float64Array() };
  expect(describeHeard(followEdits({ ...track, ...compact, ...lists }, edits))).toBe(heard);
});
