import { expect, test } from "vitest";
import { testMovie, testTrack } from "../../../local/media/testTrack";
import type { MediaEdit } from "./sampleTable";
import { isSoundCutApart, shownParts } from "./shownParts";

/** Shown from `shownAtSec` on. */
const edit = (shownAtSec: number, startSec: number, endSec: number): MediaEdit => ({
  shownAtSec,
  start: startSec * 25_000,
  end: endSec * 25_000,
});

const CUT = [edit(0, 1, 3), edit(2, 6, 8)];

test.each<[rule: string, video: MediaEdit[] | undefined, audio: MediaEdit[] | undefined, isApart: boolean]>([
  ["sound that is cut with its picture", CUT, [edit(0, 1.02, 3), edit(1.98, 6.01, 8)], false],
  ["music that plays on under a cut", CUT, undefined, false],
  [
    "clips whose sound was filled up by a few milliseconds",
    undefined,
    [edit(0, 0, 4), edit(4, 4.02, 8)],
    false,
  ],
  ["sound with a silent gap", undefined, [edit(0, 0, 5), edit(7, 7, 12)], false],
  ["sound that starts late, and is cut with its picture", CUT, [edit(0.5, 1.5, 3), edit(2, 6, 8)], false],
  ["sound that is cut where the picture plays on", undefined, [edit(0, 0, 4), edit(4, 5, 8)], true],
  ["sound that is cut later than its picture", CUT, [edit(0, 1, 4), edit(3, 7, 8)], true],
])("%s", (_rule, video, audio, isApart) => {
  const movie = testMovie(testTrack({ edits: video }), testTrack({ handlerType: "soun", edits: audio }));
  expect(isSoundCutApart(movie)).toBe(isApart);
});

test("sound that starts late in a part is late by as much when the part is a movie of its own", () => {
  const audio = testTrack({ handlerType: "soun", edits: [edit(0.5, 1.5, 3), edit(2.5, 6.5, 8)] });
  const parts = shownParts(testMovie(testTrack({ edits: CUT }), audio));
  expect(parts.map(({ audioTrack }) => audioTrack)).toMatchObject([
    { editDelaySec: 0.5, editMediaTime: 1.5 * 25_000, editEndTime: 3 * 25_000 },
    { editDelaySec: 0.5, editMediaTime: 6.5 * 25_000, editEndTime: 8 * 25_000 },
  ]);
});
