import { type DeliveryOption, deliveryOptionState } from "../policy/deliveryOptions";
import {
  drmActiveAtom,
  drmEnforcedAtom,
  forensicActiveAtom,
  forensicEnforcedAtom,
} from "../policy/securityState";
import { sharedStore } from "../stores/sharedStore";
import { type BlockMessage, getStreamBlockMessage } from "../ui/streamBlockMessage";

/**
 * Why a presentation must not start: it could not carry the protection that the presenter sees switched on.
 * The source may have been chosen before that.
 */
export function protectionBlock(option: DeliveryOption): BlockMessage | null {
  const drm = sharedStore.get(drmActiveAtom);
  const forensic = sharedStore.get(forensicActiveAtom);
  const isEnforced = sharedStore.get(drm ? drmEnforcedAtom : forensicEnforcedAtom);
  const state = deliveryOptionState(option, {
    drm,
    forensic,
    drmEnforced: sharedStore.get(drmEnforcedAtom),
    forensicEnforced: sharedStore.get(forensicEnforcedAtom),
  });
  if (state.status === "available") return null;
  const protection = drm ? "drm" : "forensic";
  return getStreamBlockMessage(`${protection}_${isEnforced ? "required" : "unsupported_for_source"}`);
}
