import { beforeEach, expect, test } from "vitest";
import { sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyFeatureDefaults, resolvedSecurityChoiceAtom } from "./securityState";
import { protectionToggles } from "./useProtection";

beforeEach(() => sharedStore.set(currentWorkspaceSlugAtom, crypto.randomUUID()));

test.each([
  ["DRM", "a forensic watermark", { drmDefault: "software" }, "Forensic"],
  ["forensic watermark", "DRM", { forensicWatermarkDefault: "on" }, "Drm"],
] as const)(
  "the workspace's %s is on again after %s for one presentation",
  (_its, _other, defaults, name) => {
    applyFeatureDefaults(defaults);
    const byDefault = sharedStore.get(resolvedSecurityChoiceAtom);
    protectionToggles[`enable${name}`]();
    expect(sharedStore.get(resolvedSecurityChoiceAtom)).toEqual({
      drm: !byDefault.drm,
      forensic: !byDefault.forensic,
    });
    protectionToggles[`disable${name}`]();
    expect(sharedStore.get(resolvedSecurityChoiceAtom)).toEqual(byDefault);
  },
);

test("both protections can be turned off, whatever the workspace's defaults", () => {
  applyFeatureDefaults({ drmDefault: "software", forensicWatermarkDefault: "on" });
  protectionToggles.disableDrm();
  protectionToggles.disableForensic();
  protectionToggles.disableDrm();
  expect(sharedStore.get(resolvedSecurityChoiceAtom)).toEqual({ drm: false, forensic: false });
});
