import { expect, test } from "vitest";
import type { FeatureDefaults } from "../api/workspacesApi";
import {
  protectionAvailability,
  resolveEntitledSecurityChoice,
  securityDefaultsFromFeatureDefaults,
} from "./securityChoice";

type Chosen = { drm?: boolean; forensic?: boolean };
type Case = [rule: string, defaults: FeatureDefaults, chosen: Chosen, result: "drm" | "forensic" | "none"];

function protectionOf(defaults: FeatureDefaults, chosen: Chosen, isAvailable = true): string {
  const { drmCapable, ...applied } = securityDefaultsFromFeatureDefaults(
    defaults,
    protectionAvailability(isAvailable),
  );
  const choice = resolveEntitledSecurityChoice({
    ...applied,
    drmEntitled: drmCapable,
    drmChoice: chosen.drm ?? null,
    forensicChoice: chosen.forensic ?? null,
  });
  expect(choice.drm && choice.forensic).toBe(false);
  return choice.drm ? "drm" : choice.forensic ? "forensic" : "none";
}

const both: FeatureDefaults = { drmDefault: "software", forensicWatermarkDefault: "on" };

test.each<Case>([
  ["both enforced is DRM", { drmDefault: "always", forensicWatermarkDefault: "always" }, {}, "drm"],
  [
    "enforced DRM ignores the presenter",
    { drmDefault: "hardware_always" },
    { drm: false, forensic: true },
    "drm",
  ],
  [
    "an enforced watermark ignores the presenter",
    { forensicWatermarkDefault: "always" },
    { drm: true },
    "forensic",
  ],
  ["two defaults are DRM", both, {}, "drm"],
  ["a chosen watermark goes before a default DRM", both, { forensic: true }, "forensic"],
  ["two choices are DRM", {}, { drm: true, forensic: true }, "drm"],
  ["a choice against the default holds", { drmDefault: "hardware" }, { drm: false }, "none"],
  ["nothing set, nothing chosen", {}, {}, "none"],
])("%s", (_rule, defaults, chosen, result) => expect(protectionOf(defaults, chosen)).toBe(result));

test("switches a protection off that can't be used here, also when it was chosen", () => {
  expect(protectionOf({ drmDefault: "always" }, { drm: true, forensic: true }, false)).toBe("none");
});
