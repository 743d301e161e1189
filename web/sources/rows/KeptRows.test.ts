import { expect, it } from "vitest";
import { keepPlaces, placeOf } from "../../ui/keptPlaces";
import { rowIdentity } from "./KeptRows";
import type { ReadyItem } from "./readyItem";

const rowOf = (id: string, modifiedAt?: number) => ({
  item: {
    id,
    modifiedAt,
    name: "Reel.mov",
    status: "ready",
    source: "local",
    selectable: true,
  } satisfies ReadyItem,
});

it.each([
  ["is stored meanwhile", null, "uploads/iris/next.mov", ["uploads/iris/next.mov"], []],
  ["goes on air, beside another cut", "next", "former", [null], ["former"]],
  ["is stored while on air", "uploads/iris/next.mov", "former", [null], ["former"]],
])("keeps the place of a film that %s", (_when, playingId, listed, kept, others) => {
  const { places, added } = keepPlaces([placeOf(rowOf("next"))], [rowOf(listed)], rowIdentity(playingId));
  expect(places.map(({ row, hasLeft }) => (hasLeft ? null : row.item.id))).toEqual(kept);
  expect(added.map(({ item }) => item.id)).toEqual(others);
});

it("gives the place of a removed film to the same cut alone", () => {
  const former = [placeOf(rowOf("removed", 1))];
  const { places, added } = keepPlaces(former, [rowOf("next", 2)], rowIdentity(null));
  expect([places[0]?.hasLeft, added.length]).toEqual([true, 1]);
  expect(keepPlaces(former, [rowOf("added again", 1)], rowIdentity(null)).added).toEqual([]);
});
