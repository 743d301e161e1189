// @vitest-environment jsdom
import { expect, test } from "vitest";
import { heldRoomAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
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
