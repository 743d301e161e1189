import { isDrmMediaPackageAsset } from "../analytics/drmAssets";
import { type DeliveryOption, deliveryOptionState } from "../policy/deliveryOptions";
import {
  drmActiveAtom,
  drmEnforcedAtom,
  forensicActiveAtom,
  forensicEnforcedAtom,
  hardwareDrmActiveAtom,
} from "../policy/securityState";
import { heldRoomAtom } from "../stores/activityState";
import { atom, sharedStore } from "../stores/sharedStore";
import { type BlockMessage, getStreamBlockMessage } from "../ui/streamBlockMessage";
import { startProtectionRecord } from "./store/publisherRecords";
import type { SelectedSource } from "./store/selectedSource";

/**
 * Why a presentation must not start: it could not carry the protection that the presenter sees switched on.
 * The source may have been chosen before that. A channel is protected, or not, since it was made.
 */
export function protectionBlock(option: DeliveryOption, assetId?: string): BlockMessage | null {
  const drm = sharedStore.get(drmActiveAtom);
  const forensic = sharedStore.get(forensicActiveAtom);
  const isEnforced = sharedStore.get(drm ? drmEnforcedAtom : forensicEnforcedAtom);
  const state = deliveryOptionState(option, {
    drm,
    forensic,
    drmEnforced: sharedStore.get(drmEnforcedAtom),
    forensicEnforced: sharedStore.get(forensicEnforcedAtom),
  });
  if (drm && option === "file-mediapackage" && !isDrmMediaPackageAsset(assetId)) {
    return getStreamBlockMessage("drm_unavailable_for_file");
  }
  if (state.status === "available") return null;
  const protection = drm ? "drm" : "forensic";
  return getStreamBlockMessage(`${protection}_${isEnforced ? "required" : "unsupported_for_source"}`);
}

const chosenProtections = () =>
  [
    sharedStore.get(drmActiveAtom) && "drm",
    sharedStore.get(hardwareDrmActiveAtom) && "hardware-drm",
    sharedStore.get(forensicActiveAtom) && "forensic",
  ].filter((one) => one !== false);

/** A channel with DRM is presented with it, whatever is chosen. */
const DRM_CHANNEL = "drm-channel";

export function noteStartProtection(assetId?: string): void {
  const ofFile = isDrmMediaPackageAsset(assetId) ? [DRM_CHANNEL] : [];
  startProtectionRecord.write([...chosenProtections(), ...ofFile].join());
}

const protectionsAtStart = () => startProtectionRecord.read()?.split(",") ?? [];
const hadDrmAtStart = () => ["drm", DRM_CHANNEL].some((one) => protectionsAtStart().includes(one));

/** Whether viewers get what is presented now encrypted, whatever is chosen for the next presentation. */
export const isPresentedWithDrmAtom = atom((get) => get(heldRoomAtom) !== null && hadDrmAtStart());

/**
 * Whether another source needs a presentation of its own: the room keeps the protection that it started with.
 * In a room without a protection that was switched on since, the source would be seen unprotected. And a room
 * with DRM takes no file without an encrypted copy, also after DRM was switched off.
 */
export function needsOwnPresentation({ damFile }: SelectedSource): boolean {
  const atStart = protectionsAtStart();
  const chosen = chosenProtections();
  const isWithoutDrm = damFile?.drmProtected === false && !chosen.includes("drm");
  return chosen.some((one) => !atStart.includes(one)) || (isWithoutDrm && hadDrmAtStart());
}
