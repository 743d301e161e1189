// @vitest-environment jsdom
import { expect, test } from "vitest";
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
  expect(localStorage.getItem("source-annotations-enabled")).toBeNull();
});
