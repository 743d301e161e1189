import { expect, test } from "vitest";
import { sharedStore } from "../../stores/sharedStore";
import { ParticipantType, participantSearchAtom, viewersAtom, viewerTotalAtom } from "./participantsState";
import { writeParticipantsPage } from "./writeParticipantsPage";

const NOBODY = { data: [], total: 0 };

function answer(search: string, names: string[]) {
  const viewers = { data: names.map((name) => ({ id: name, name })), total: names.length };
  writeParticipantsPage(
    { viewers, publishers: NOBODY, awaiting: NOBODY },
    { pType: ParticipantType.ALL, search },
  );
  return [[...sharedStore.get(viewersAtom).keys()], sharedStore.get(viewerTotalAtom)];
}

test("a late response doesn't replace the current search's results, but still updates the total", () => {
  expect(answer("", ["Ann", "Mara"])).toEqual([["Ann", "Mara"], 2]);
  expect(answer("mar", ["Mara"])).toEqual([["Ann", "Mara"], 2]);
  sharedStore.set(participantSearchAtom, "mar ");
  expect(answer("mar", ["Mara"])).toEqual([["Mara"], 2]);
  expect(answer("", ["Ann", "Mara", "Otto"])).toEqual([["Mara"], 3]);
});
