import { useMemo } from "react";
import { useAtomValue } from "../stores/sharedStore";
import { isDeliveryKnownAtom } from "./bufferState";
import {
  checkingDeliveryOptionStates,
  type DeliveryOptionStates,
  deliveryOptionStates,
} from "./deliveryOptions";
import { drmEnforcedAtom } from "./securityState";
import { useProtectionEntitlements, useProtectionToggles } from "./useProtection";

/** Which ways of presenting the chosen protection leaves open, and why not the others. */
export function useSourceAvailability(): DeliveryOptionStates {
  const { drm, forensic, forensicEnforced } = useProtectionToggles();
  const drmEnforced = useAtomValue(drmEnforcedAtom);
  const isKnown = useAtomValue(isDeliveryKnownAtom);
  const entitlements = useProtectionEntitlements();
  return useMemo(
    () =>
      isKnown
        ? deliveryOptionStates({ drm, forensic, drmEnforced, forensicEnforced, entitlements })
        : checkingDeliveryOptionStates(),
    [drm, forensic, drmEnforced, forensicEnforced, entitlements, isKnown],
  );
}
