import { expect, test } from "vitest";
import { sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults, resolvedSecurityChoiceAtom } from "./securityState";
import { protectionToggles } from "./useProtection";

test("after a forensic watermark for one presentation, the workspace's DRM is on again", () => {
  sharedStore.set(currentWorkspaceSlugAtom, "acme");
  applyFeatureDefaults({ drmDefault: "software" });
  protectionToggles.enableForensic();
  expect(sharedStore.get(resolvedSecurityChoiceAtom)).toEqual({ drm: false, forensic: true });
  protectionToggles.disableForensic();
  expect(sharedStore.get(resolvedSecurityChoiceAtom)).toEqual({ drm: true, forensic: false });
});
