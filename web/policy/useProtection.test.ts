// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import type { FeatureDefaults } from "../api/workspacesApi";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { runSignOutCleaners } from "../stores/signOutCleaners";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import {
  applyFeatureDefaults,
  drmChoiceStore,
  forensicChoiceStore,
  resolvedSecurityChoiceAtom,
} from "./securityState";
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

type Step = "rules: on" | "rules: off" | "on" | "off" | "older off" | "sign-out" | "another person";
test.each<[rule: string, steps: Step[], isProtected: boolean]>([
  ["the default holds without a choice", ["rules: on"], true],
  ["the presenter's own off holds against it", ["rules: on", "off"], false],
  ["their own on holds where it is off", ["rules: off", "on"], true],
  [
    "trying the switch is no choice against a default that is raised later",
    ["rules: off", "on", "off", "rules: on"],
    true,
  ],
  ["nor is what older pages have stored then", ["older off", "rules: off", "rules: on"], true],
  ["an off ends with the sign-out", ["rules: on", "off", "sign-out"], true],
  ["an off isn't the next person's", ["rules: on", "off", "another person"], true],
])("%s", (_rule, steps, isProtected) => {
  const signIn = () => sharedStore.set(userCell, { id: crypto.randomUUID(), email: "" });
  for (const [name, defaults, older] of [
    ["Drm", { drmDefault: "software" }, drmChoiceStore],
    ["Forensic", { forensicWatermarkDefault: "on" }, forensicChoiceStore],
  ] as [name: "Drm" | "Forensic", defaults: FeatureDefaults, older: typeof drmChoiceStore][]) {
    sharedStore.set(currentWorkspaceSlugAtom, crypto.randomUUID());
    signIn();
    const play: Record<Step, () => void> = {
      "rules: on": () => applyFeatureDefaults(defaults),
      "rules: off": () => applyFeatureDefaults({}),
      on: protectionToggles[`enable${name}`],
      off: protectionToggles[`disable${name}`],
      "older off": () => older.persist(false),
      "sign-out": runSignOutCleaners,
      "another person": signIn,
    };
    for (const step of steps) play[step]();
    const { drm, forensic } = sharedStore.get(resolvedSecurityChoiceAtom);
    expect(name === "Drm" ? drm : forensic, name).toBe(isProtected);
  }
});
