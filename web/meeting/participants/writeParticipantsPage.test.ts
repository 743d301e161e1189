import { expect, test } from "vitest";
import { sharedStore } from "../../stores/sharedStore";
import {
  hasMoreViewersAtom,
  ParticipantType,
  participantSearchAtom,
  participantsStore,
  viewersAtom,
  viewerTotalAtom,
} from "./participantsState";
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

test("a list that was requested before a permission was given doesn't take it back", () => {
  sharedStore.set(participantSearchAtom, "");
  const canMaraDraw = (requestedAt: number) => {
    const viewers = { data: [{ id: "mara", canDraw: false }], total: 1 };
    writeParticipantsPage(
      { viewers, publishers: NOBODY, awaiting: NOBODY },
      { pType: ParticipantType.ALL },
      requestedAt,
    );
    return sharedStore.get(viewersAtom).get("mara")?.canDraw;
  };
  const before = performance.now();
  participantsStore.updateViewerPermissions("mara", { canDraw: true });
  expect([canMaraDraw(before), canMaraDraw(performance.now() + 1)]).toEqual([true, false]);
});

test("a refresh of the first people keeps those that were loaded beyond them", () => {
  sharedStore.set(participantSearchAtom, "");
  const refresh = (held: string, page: string, total: number) => {
    answer("", held.split(""));
    const viewers = { data: page.split("").map((name) => ({ id: name, name })), total };
    writeParticipantsPage(
      { viewers, publishers: NOBODY, awaiting: NOBODY },
      { pType: ParticipantType.ALL, isRefresh: true },
    );
    return [[...sharedStore.get(viewersAtom).keys()].join(""), sharedStore.get(hasMoreViewersAtom)];
  };
  expect(refresh("abcdef", "abc", 9)).toEqual(["abcdef", true]);
  expect(refresh("abcdef", "xab", 7), "somebody came").toEqual(["xabcdef", false]);
  expect(refresh("abcdef", "acd", 5), "somebody left").toEqual(["acdef", false]);
  expect(refresh("abcdef", "ab", 2)).toEqual(["ab", false]);
});
