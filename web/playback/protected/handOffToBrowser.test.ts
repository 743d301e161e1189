// @vitest-environment jsdom
import { expect, test } from "vitest";
import { applyFeatureDefaults, drmChoiceAtom } from "../../policy/securityState";
import { protectionToggles } from "../../policy/useProtection";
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

test("a watermark in place of DRM doesn't leave the next page without either", () => {
  applyFeatureDefaults({ drmDefault: "software" });
  protectionToggles.enableForensic();
  expect(handOffFragment(undefined)).not.toContain("drm=0");
});
