// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { FeatureDefaults } from "../api/workspacesApi";
import { sharedStore } from "../stores/sharedStore";
import {
  applyFeatureDefaults,
  drmActiveAtom,
  drmChoiceAtom,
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

test("what was enforced stays on as the default, also for who had turned it off before", () => {
  const rules: FeatureDefaults["drmDefault"][] = ["software", "always", "software"];
  const isOn = rules.map((drmDefault, index) => {
    if (index === 0) sharedStore.set(drmChoiceAtom, false);
    applyFeatureDefaults({ drmDefault });
    return sharedStore.get(drmActiveAtom);
  });
  expect(isOn).toEqual([false, true, true]);
});
