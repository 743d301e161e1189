// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import type { FeatureDefaults } from "../api/workspacesApi";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { runSignOutCleaners } from "../stores/signOutCleaners";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { dialogRegistryAtom, dialogs } from "../ui/dialogs";
import { type DeliveryOption, securityFlagsForOption } from "./deliveryOptions";
import {
  applyFeatureDefaults,
  drmChoiceStore,
  forensicChoiceStore,
  resolvedSecurityChoiceAtom,
} from "./securityState";
import { protectionToggles } from "./useProtection";

beforeEach(() => sharedStore.set(currentWorkspaceSlugAtom, crypto.randomUUID()));

/** Presses that button of the open question; does nothing without a question. */
function answer(label: string): void {
  const { confirm } = sharedStore.get(dialogRegistryAtom);
  dialogs.close("confirm");
  if (confirm?.confirmLabel === label) void confirm.onConfirm();
  else if (confirm?.cancelLabel === label) confirm.onDecline?.();
  else if (confirm) throw new Error(`No "${label}" at "${confirm.title}"`);
}

const { disableDrm, disableForensic } = protectionToggles;
type Shown = [shown: DeliveryOption, turnOff: () => void, pressed: string | null, protectedBy: string];
test.each<[byDefault: string, defaults: FeatureDefaults, day: Shown[]]>([
  [
    "DRM",
    { drmDefault: "software" },
    [
      ["file-s3", () => {}, null, "DRM"],
      ["premiere", disableDrm, "Use watermark", "watermark"],
      ["file-s3", disableForensic, null, "DRM"],
      ["premiere", disableDrm, "No protection", "nothing"],
    ],
  ],
  [
    "the forensic watermark",
    { forensicWatermarkDefault: "on" },
    [
      ["premiere", () => {}, null, "watermark"],
      ["file-s3", disableForensic, "Use DRM", "DRM"],
      ["premiere", disableDrm, null, "watermark"],
      ["file-s3", disableForensic, "No protection", "nothing"],
    ],
  ],
])(
  "with %s by default, nothing goes out bare but by 'No protection', and on that day",
  (_its, defaults, day) => {
    vi.useFakeTimers();
    applyFeatureDefaults(defaults);
    const protectionOf = (option: DeliveryOption) => {
      const flags = securityFlagsForOption(option, sharedStore.get(resolvedSecurityChoiceAtom));
      return flags.drmEnabled ? "DRM" : flags.forensicWatermarkEnabled ? "watermark" : "nothing";
    };
    for (const [shown, turnOff, pressed, protectedBy] of day) {
      turnOff();
      expect(sharedStore.get(dialogRegistryAtom).confirm !== null).toBe(pressed !== null);
      if (pressed) answer(pressed);
      expect(protectionOf(shown)).toBe(protectedBy);
    }
    vi.advanceTimersByTime(13 * 3_600_000);
    expect(protectionOf(day[0]?.[0] ?? "file-s3")).toBe(day[0]?.[3]);
    vi.useRealTimers();
  },
);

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
  disableDrm();
  disableForensic();
  disableDrm();
  answer("No protection");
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
      off() {
        protectionToggles[`disable${name}`]();
        answer("No protection");
      },
      "older off": () => older.persist(false),
      "sign-out": runSignOutCleaners,
      "another person": signIn,
    };
    for (const step of steps) play[step]();
    const { drm, forensic } = sharedStore.get(resolvedSecurityChoiceAtom);
    expect(name === "Drm" ? drm : forensic, name).toBe(isProtected);
  }
});
