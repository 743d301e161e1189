// @vitest-environment jsdom
import { expect, test } from "vitest";
import { drmChoiceAtom } from "../../policy/securityState";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../stores/workspaceState";
import { handOffFragment } from "./handOffToBrowser";

test("the fragment hands over what is known, whatever a code or name holds", () => {
  sharedStore.set(currentWorkspaceSlugAtom, "north&light");
  expect(handOffFragment(undefined)).toBe("#workspaceSlug=north%26light&bufferMode=manual&source=drm-popup");
  sharedStore.set(drmChoiceAtom, false);
  expect(handOffFragment("a#b")).toBe(
    "#authCode=a%23b&workspaceSlug=north%26light&bufferMode=manual&drm=0&source=drm-popup",
  );
});
