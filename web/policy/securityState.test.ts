// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { FeatureDefaults } from "../api/workspacesApi";
import { sharedStore } from "../stores/sharedStore";
import { applyFeatureDefaults, hardwareDrmActiveAtom, hardwareDrmChoiceAtom } from "./securityState";

test.each<[drmDefault: FeatureDefaults["drmDefault"], choice: boolean, isHardware: boolean]>([
  ["always", true, false],
  ["hardware_always", false, true],
  ["software", true, true],
  ["hardware", false, false],
])(
  "DRM set to %s by the workspace, with the presenter's own choice of hardware %s",
  (drmDefault, ...rest) => {
    const [choice, isHardware] = rest;
    sharedStore.set(hardwareDrmChoiceAtom, choice);
    applyFeatureDefaults({ drmDefault });
    expect(sharedStore.get(hardwareDrmActiveAtom)).toBe(isHardware);
  },
);
