import type { FeatureDefaults } from "../api/workspacesApi";
import { atom, sharedStore } from "../stores/sharedStore";
import { workspaceChoiceStorage } from "./choiceStore";
import {
  type AppliedSecurityDefaults,
  isHardwareDrmDefault,
  isHardwareDrmEnforcedDefault,
  protectionAvailability,
  resolveEntitledSecurityChoice,
  securityDefaultsFromFeatureDefaults,
} from "./securityChoice";

// What the current workspace allows and asks for. All false until its settings are applied.
export const drmEnforcedAtom = atom(false);
export const drmDefaultOnAtom = atom(false);
export const drmEntitledAtom = atom(false);
export const hardwareDrmDefaultOnAtom = atom(false);
export const drmHardwareEnforcedAtom = atom(false);
export const forensicEnforcedAtom = atom(false);
export const forensicDefaultOnAtom = atom(false);
export const forensicEntitledAtom = atom(false);

/** The settings of the current workspace are applied, or cannot be had. */
export const protectionSyncedAtom = atom(false);

export const drmChoiceStore = workspaceChoiceStorage(
  "tessavon-drm-choice-by-workspace",
  "tessavon-drm-enabled",
);
export const hardwareDrmChoiceStore = workspaceChoiceStorage(
  "tessavon-drm-hardware-choice-by-workspace",
  "tessavon-drm-hardware-enabled",
);
export const forensicChoiceStore = workspaceChoiceStorage(
  "tessavon-forensic-choice-by-workspace",
  "tessavon-forensic-watermarking-enabled",
);

export const drmChoiceAtom = drmChoiceStore.stored;
export const hardwareDrmChoiceAtom = hardwareDrmChoiceStore.stored;
export const forensicChoiceAtom = forensicChoiceStore.stored;
export const persistDrmChoice = drmChoiceStore.persist;
export const persistHardwareDrmChoice = hardwareDrmChoiceStore.persist;
export const persistForensicChoice = forensicChoiceStore.persist;

/** For the next presentation; one that runs keeps what it started with. */
export const resolvedSecurityChoiceAtom = atom((get) =>
  resolveEntitledSecurityChoice({
    drmEnforced: get(drmEnforcedAtom),
    drmDefaultOn: get(drmDefaultOnAtom),
    drmEntitled: get(drmEntitledAtom),
    drmChoice: get(drmChoiceAtom),
    forensicEnforced: get(forensicEnforcedAtom),
    forensicDefaultOn: get(forensicDefaultOnAtom),
    forensicEntitled: get(forensicEntitledAtom),
    forensicChoice: get(forensicChoiceAtom),
  }),
);

export const drmActiveAtom = atom((get) => get(resolvedSecurityChoiceAtom).drm);

export const forensicActiveAtom = atom(
  (get) => get(resolvedSecurityChoiceAtom).forensic,
  (_get, _set, isOn: boolean) => persistForensicChoice(isOn),
);

/** Where the workspace enforces DRM, its kind counts, whatever the presenter chose before. */
export const hardwareDrmActiveAtom = atom((get) => {
  if (!get(drmActiveAtom)) return false;
  if (get(drmEnforcedAtom)) return get(drmHardwareEnforcedAtom);
  return get(hardwareDrmChoiceAtom) ?? get(hardwareDrmDefaultOnAtom);
});

export function applySecurityDefaults(
  defaults: AppliedSecurityDefaults,
  isSynced: boolean,
  hardwareDefault = false,
  hardwareEnforced = false,
): void {
  sharedStore.set(drmEnforcedAtom, defaults.drmEnforced);
  sharedStore.set(drmDefaultOnAtom, defaults.drmDefaultOn);
  sharedStore.set(drmEntitledAtom, defaults.drmCapable);
  sharedStore.set(hardwareDrmDefaultOnAtom, hardwareDefault);
  sharedStore.set(drmHardwareEnforcedAtom, hardwareEnforced);
  sharedStore.set(forensicEnforcedAtom, defaults.forensicEnforced);
  sharedStore.set(forensicDefaultOnAtom, defaults.forensicDefaultOn);
  sharedStore.set(forensicEntitledAtom, defaults.forensicEntitled);
  sharedStore.set(protectionSyncedAtom, isSynced);
}

/** Every workspace offers every protection. Without its settings the presenter's own choices decide. */
export function applyFeatureDefaults(defaults: FeatureDefaults | undefined): void {
  applySecurityDefaults(
    securityDefaultsFromFeatureDefaults(defaults, protectionAvailability(true)),
    true,
    isHardwareDrmDefault(defaults),
    isHardwareDrmEnforcedDefault(defaults),
  );
}

/** @public */
export function useApplySecurityDefaults() {
  return applySecurityDefaults;
}
