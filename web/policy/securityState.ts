import type { FeatureDefaults } from "../api/workspacesApi";
import { type Atom, atom, sharedStore } from "../stores/sharedStore";
import { type ChoiceStore, workspaceChoiceStorage } from "./choiceStore";
import {
  type AppliedSecurityDefaults,
  isHardwareDrmDefault,
  isHardwareDrmEnforcedDefault,
  protectionAvailability,
  resolveEntitledSecurityChoice,
  securityDefaultsFromFeatureDefaults,
} from "./securityChoice";

const NO_RULES = {
  drmEnforced: false,
  drmDefaultOn: false,
  drmEntitled: false,
  hardwareDrmDefaultOn: false,
  drmHardwareEnforced: false,
  forensicEnforced: false,
  forensicDefaultOn: false,
  forensicEntitled: false,
  isSynced: false,
};

/** In one atom: nobody may see some of the next workspace's rules beside some of the last one's. */
const rulesAtom = atom(NO_RULES);

const ruleAtom = (name: keyof typeof NO_RULES) =>
  atom(
    (get) => get(rulesAtom)[name],
    (_get, set, value: boolean) => set(rulesAtom, (rules) => ({ ...rules, [name]: value })),
  );

// What the current workspace allows and asks for. All false until its settings are applied.
export const drmEnforcedAtom = ruleAtom("drmEnforced");
export const drmDefaultOnAtom = ruleAtom("drmDefaultOn");
export const drmEntitledAtom = ruleAtom("drmEntitled");
export const hardwareDrmDefaultOnAtom = ruleAtom("hardwareDrmDefaultOn");
export const drmHardwareEnforcedAtom = ruleAtom("drmHardwareEnforced");
export const forensicEnforcedAtom = ruleAtom("forensicEnforced");
export const forensicDefaultOnAtom = ruleAtom("forensicDefaultOn");
export const forensicEntitledAtom = ruleAtom("forensicEntitled");

/** The settings of the current workspace are applied, or cannot be had. */
export const protectionSyncedAtom = ruleAtom("isSynced");

/** What is presented without protection today must not leave tomorrow's films without it. */
const NOT_FOR_LATER = { keepsOff: false };

export const drmChoiceStore = workspaceChoiceStorage(
  "tessavon-drm-choice-by-workspace",
  "tessavon-drm-enabled",
  NOT_FOR_LATER,
);
export const hardwareDrmChoiceStore = workspaceChoiceStorage(
  "tessavon-drm-hardware-choice-by-workspace",
  "tessavon-drm-hardware-enabled",
);
export const forensicChoiceStore = workspaceChoiceStorage(
  "tessavon-forensic-choice-by-workspace",
  "tessavon-forensic-watermarking-enabled",
  NOT_FOR_LATER,
);

export const drmChoiceAtom = drmChoiceStore.stored;
export const hardwareDrmChoiceAtom = hardwareDrmChoiceStore.stored;
export const forensicChoiceAtom = forensicChoiceStore.stored;

const DEFAULTS = [
  [drmChoiceStore, drmDefaultOnAtom],
  [hardwareDrmChoiceStore, hardwareDrmDefaultOnAtom],
  [forensicChoiceStore, forensicDefaultOnAtom],
] as const;

/** "Off" where off is the default is no choice: a default that is raised later has to hold. */
const persistIn = (store: ChoiceStore, defaultOnAtom: Atom<boolean>) => (isOn: boolean) =>
  store.persist(isOn || sharedStore.get(defaultOnAtom) ? isOn : null);
export const persistDrmChoice = persistIn(drmChoiceStore, drmDefaultOnAtom);
export const persistHardwareDrmChoice = persistIn(hardwareDrmChoiceStore, hardwareDrmDefaultOnAtom);
export const persistForensicChoice = persistIn(forensicChoiceStore, forensicDefaultOnAtom);

export const securityInputsAtom = atom((get) => ({
  drmEnforced: get(drmEnforcedAtom),
  drmDefaultOn: get(drmDefaultOnAtom),
  drmEntitled: get(drmEntitledAtom),
  drmChoice: get(drmChoiceAtom),
  forensicEnforced: get(forensicEnforcedAtom),
  forensicDefaultOn: get(forensicDefaultOnAtom),
  forensicEntitled: get(forensicEntitledAtom),
  forensicChoice: get(forensicChoiceAtom),
}));

/** For the next presentation; one that runs keeps what it started with. */
export const resolvedSecurityChoiceAtom = atom((get) =>
  resolveEntitledSecurityChoice(get(securityInputsAtom)),
);

export const drmActiveAtom = atom((get) => get(resolvedSecurityChoiceAtom).drm);

/** For an upload that begins now. */
export const drmAtStartAtom = atom((get) => ({
  useDrm: get(drmActiveAtom),
  wasDrmDefault: get(drmDefaultOnAtom),
}));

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
  sharedStore.set(rulesAtom, {
    drmEnforced: defaults.drmEnforced,
    drmDefaultOn: defaults.drmDefaultOn,
    drmEntitled: defaults.drmCapable,
    hardwareDrmDefaultOn: hardwareDefault,
    drmHardwareEnforced: hardwareEnforced,
    forensicEnforced: defaults.forensicEnforced,
    forensicDefaultOn: defaults.forensicDefaultOn,
    forensicEntitled: defaults.forensicEntitled,
    isSynced,
  });
  if (!isSynced) return;
  const isOff = (store: ChoiceStore) => sharedStore.get(store.stored) === false;
  // Older pages stored it all the same.
  for (const [store, defaultOnAtom] of DEFAULTS)
    if (!sharedStore.get(defaultOnAtom) && isOff(store)) store.forgetOff();
  // Presenters see a protection on from now on, and it must not go off by itself when it is enforced no longer.
  if (defaults.drmEnforced || defaults.forensicEnforced)
    for (const store of [drmChoiceStore, forensicChoiceStore]) if (isOff(store)) store.forgetOff();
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
