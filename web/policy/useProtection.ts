import { useMemo } from "react";
import { useCurrentWorkspace } from "../account/useCurrentWorkspace";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { type ProtectionAvailability, protectionAvailability } from "./securityChoice";
import {
  drmActiveAtom,
  drmChoiceStore,
  drmDefaultOnAtom,
  drmEnforcedAtom,
  forensicActiveAtom,
  forensicChoiceStore,
  forensicEnforcedAtom,
  hardwareDrmActiveAtom,
  persistDrmChoice,
  persistForensicChoice,
  persistHardwareDrmChoice,
  protectionSyncedAtom,
} from "./securityState";

export function setDrmEnabled(isOn: boolean): void {
  if (isOn || !sharedStore.get(drmEnforcedAtom)) persistDrmChoice(isOn);
}

// Turning one protection on records the other as chosen off: a presentation carries one at most.
export const protectionToggles = {
  enableForensic(): void {
    persistForensicChoice(true);
    setDrmEnabled(false);
  },
  disableForensic(): void {
    if (sharedStore.get(forensicEnforcedAtom)) return;
    persistForensicChoice(false);
    // It was recorded as off when the watermark was turned on, and nobody decided to present without protection.
    drmChoiceStore.forgetOff();
  },
  enableDrm(): void {
    setDrmEnabled(true);
    persistForensicChoice(false);
  },
  disableDrm(): void {
    setDrmEnabled(false);
    // The same for the watermark. Where both are on by default, each would bring the other back.
    if (!sharedStore.get(drmDefaultOnAtom)) forensicChoiceStore.forgetOff();
  },
};

export function useDrmMode() {
  return {
    isDrmEnabled: useAtomValue(drmActiveAtom),
    isDrmEnforced: useAtomValue(drmEnforcedAtom),
    isDrmHardware: useAtomValue(hardwareDrmActiveAtom),
    isProtectionSynced: useAtomValue(protectionSyncedAtom),
    setDrmEnabled,
    setDrmHardware: persistHardwareDrmChoice,
  };
}

export function useProtectionToggles() {
  return {
    forensic: useAtomValue(forensicActiveAtom),
    drm: useAtomValue(drmActiveAtom),
    forensicEnforced: useAtomValue(forensicEnforcedAtom),
    synced: useAtomValue(protectionSyncedAtom),
    ...protectionToggles,
  };
}

/**
 * Every protection is offered in every workspace. A record that can't be loaded must not switch off what the
 * presenter has chosen: the video would go out unprotected, and the service itself refuses what isn't
 * available.
 */
export function useProtectionEntitlements(enabled = true): ProtectionAvailability {
  const { isLoading } = useCurrentWorkspace(enabled);
  return useMemo(() => protectionAvailability(enabled && !isLoading), [enabled, isLoading]);
}

/** @public */
export function useSecuritySummary() {
  const isLoaded = useCurrentWorkspace().workspace !== undefined;
  return {
    hasWatermark: isLoaded,
    hasForensicWatermark: isLoaded,
    hasDrm: isLoaded,
    canWatermarkScreenshare: isLoaded,
    hasAny: isLoaded,
  };
}
