// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { FeatureDefaults } from "../api/workspacesApi";
import { sharedStore } from "../stores/sharedStore";
import {
  applyFeatureDefaults,
  drmActiveAtom,
  forensicActiveAtom,
  hardwareDrmActiveAtom,
  hardwareDrmChoiceAtom,
} from "./securityState";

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

test("between the rules of two workspaces there is no moment without protection, or with both kinds", () => {
  applyFeatureDefaults({ forensicWatermarkDefault: "always" });
  const seen: boolean[][] = [];
  const look = () => void seen.push([drmActiveAtom, forensicActiveAtom].map((one) => sharedStore.get(one)));
  const stops = [drmActiveAtom, forensicActiveAtom].map((one) => sharedStore.sub(one, look));
  applyFeatureDefaults({ drmDefault: "always" });
  applyFeatureDefaults({ forensicWatermarkDefault: "always" });
  for (const stop of stops) stop();
  expect(new Set(seen.map(String))).toEqual(new Set(["true,false", "false,true"]));
});
