// @vitest-environment jsdom
import { expect, test } from "vitest";
import { heldRoomAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { sourceAnnotationsEnabledAtom } from "./annotationTarget";

test("the next person's comments are shown to nobody because the former one had shared theirs", () => {
  sharedStore.set(userCell, { id: "iris", email: "" });
  sharedStore.set(sourceAnnotationsEnabledAtom, true);
  sharedStore.set(userCell, { id: "iris", email: "" });
  expect(sharedStore.get(sourceAnnotationsEnabledAtom)).toBe(true);
  sharedStore.set(userCell, { id: "noel", email: "" });
  expect(sharedStore.get(sourceAnnotationsEnabledAtom)).toBe(false);
});

test("comments that were shared in one presentation are not in the next", () => {
  sharedStore.set(sourceAnnotationsEnabledAtom, true);
  sharedStore.set(heldRoomAtom, { roomId: "1", pipeline: "buffered" });
  expect(sharedStore.get(sourceAnnotationsEnabledAtom), "ticked before Start").toBe(true);
  sharedStore.set(heldRoomAtom, null);
  expect(sharedStore.get(sourceAnnotationsEnabledAtom)).toBe(false);
});

test("comments that were shared beside one waiting file are not shared with the next", () => {
  const select = (assetId: string) =>
    sharedStore.set(selectedSourceAtom, {
      type: "dam",
      damFile: { assetId, name: assetId, damType: DamType.FRAMEIO },
    });
  select("a");
  sharedStore.set(sourceAnnotationsEnabledAtom, true);
  select("a");
  expect(sharedStore.get(sourceAnnotationsEnabledAtom)).toBe(true);
  select("b");
  expect(sharedStore.get(sourceAnnotationsEnabledAtom)).toBe(false);
});
