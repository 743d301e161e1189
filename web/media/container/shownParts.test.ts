import { expect, test } from "vitest";
import { testMovie, testTrack } from "../../../local/media/testTrack";
import type { MediaEdit } from "./sampleTable";
import { isSoundCutApart } from "./shownParts";

const edit = (startSec: number, endSec: number): MediaEdit => ({
  start: startSec * 25_000,
  end: endSec * 25_000,
});

test.each<[rule: string, video: MediaEdit[] | undefined, audio: MediaEdit[] | undefined, isApart: boolean]>([
  ["sound that is cut with its picture", [edit(1, 3), edit(6, 8)], [edit(1.02, 3), edit(6.01, 8)], false],
  ["music that plays on under a cut", [edit(1, 3), edit(6, 8)], undefined, false],
  ["clips whose sound was filled up by a few milliseconds", undefined, [edit(0, 4), edit(4.02, 8)], false],
  ["sound that is cut where the picture plays on", undefined, [edit(0, 4), edit(5, 8)], true],
  ["sound that is cut later than its picture", [edit(1, 3), edit(6, 8)], [edit(1, 4), edit(7, 8)], true],
])("%s", (_rule, video, audio, isApart) => {
  const movie = testMovie(testTrack({ edits: video }), testTrack({ handlerType: "soun", edits: audio }));
  expect(isSoundCutApart(movie)).toBe(isApart);
});
