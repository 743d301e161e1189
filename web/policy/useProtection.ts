import { useMemo } from "react";
import { useCurrentWorkspace } from "../account/useCurrentWorkspace";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { applyDelivery, type DeliveryChoice } from "./changeDelivery";
import { turnOffProtection } from "./lastProtection";
import { type ProtectionAvailability, protectionAvailability } from "./securityChoice";
import {
  drmActiveAtom,
  drmChoiceAtom,
  drmChoiceStore,
  drmDefaultOnAtom,
  drmEnforcedAtom,
  forensicActiveAtom,
  forensicChoiceAtom,
  forensicChoiceStore,
  forensicDefaultOnAtom,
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
export const FORENSIC_ON: DeliveryChoice = { forensicChoice: true, drmChoice: false };
export const DRM_ON: DeliveryChoice = { drmChoice: true, forensicChoice: false };

/** Those that turn a protection on don't ask: their callers have done so, with `lossByDelivery`. */
export const protectionToggles = {
  enableForensic(): void {
    applyDelivery(FORENSIC_ON, () => {
      persistForensicChoice(true);
      setDrmEnabled(false);
    });
  },
  disableForensic(): void {
    if (sharedStore.get(forensicEnforcedAtom)) return;
    // DRM was recorded as off when the watermark was turned on, and nobody decided to present without protection.
    turnOffProtection("forensic", {
      off: { forensicChoice: false, drmChoice: sharedStore.get(drmChoiceAtom) || null },
      apply() {
        persistForensicChoice(false);
        drmChoiceStore.forgetOff();
      },
      instead: { choice: DRM_ON, turnOn: protectionToggles.enableDrm },
    });
  },
  enableDrm(): void {
    applyDelivery(DRM_ON, () => {
      setDrmEnabled(true);
      persistForensicChoice(false);
    });
  },
  disableDrm(): void {
    if (sharedStore.get(drmEnforcedAtom)) return;
    const forensicChoice = sharedStore.get(forensicChoiceAtom);
    // The same for the watermark. Where both are on by default, each would bring the other back.
    const isWatermarkReset = !sharedStore.get(drmDefaultOnAtom);
    turnOffProtection("DRM", {
      off: { drmChoice: false, forensicChoice: isWatermarkReset ? forensicChoice || null : forensicChoice },
      apply() {
        setDrmEnabled(false);
        if (isWatermarkReset) forensicChoiceStore.forgetOff();
      },
      instead: { choice: FORENSIC_ON, turnOn: protectionToggles.enableForensic },
    });
  },
};

export function useDrmMode() {
  return {
    isDrmEnabled: useAtomValue(drmActiveAtom),
    isDrmEnforced: useAtomValue(drmEnforcedAtom),
    isDrmDefaultOn: useAtomValue(drmDefaultOnAtom),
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
    forensicDefaultOn: useAtomValue(forensicDefaultOnAtom),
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
