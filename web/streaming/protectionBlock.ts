import type { EngineSourceType } from "../../src/shared/streamingStatus";
import { isDrmMediaPackageAsset } from "../analytics/drmAssets";
import { isSameStorageKey } from "../lib/fileNames";
import {
  type DeliveryOption,
  deliveryOptionForStreamMode,
  deliveryOptionState,
  drmStateForUpload,
} from "../policy/deliveryOptions";
import { protectionAvailability } from "../policy/securityChoice";
import {
  drmActiveAtom,
  drmEnforcedAtom,
  forensicActiveAtom,
  forensicEnforcedAtom,
  hardwareDrmActiveAtom,
} from "../policy/securityState";
import { TURN_OFF_DRM_TEXT } from "../policy/securityTexts";
import { heldRoomAtom, publisherRoomIdAtom } from "../stores/activityState";
import { findStoredFilm } from "../stores/localFiles";
import {
  providerIdOf,
  type SelectedDamFile,
  type SelectedSource,
  selectedSourceAtom,
} from "../stores/selectedSource";
import { atom, type Getter, sharedStore } from "../stores/sharedStore";
import { findReplacement, uploadQueueAtom } from "../stores/uploadQueueState";
import { DamType, StreamMode } from "../stores/vocabulary";
import { type BlockMessage, getStreamBlockMessage } from "../ui/streamBlockMessage";
import { startProtectionRecord } from "./store/publisherRecords";

/** How the engine's sources go out. */
export const ENGINE_DELIVERY = {
  screen: "screen-webrtc",
  window: "screen-webrtc",
  file: "file-webrtc",
  premiere: "premiere",
} as const satisfies Readonly<Record<Exclude<EngineSourceType, "none">, DeliveryOption>>;

interface Obstacle {
  /** Of the refusal. */
  code: string;
  /** What the source's row says. */
  reason: string;
}

/**
 * Whether there is an encrypted copy of the file; undefined while that isn't known. It is decided when the upload begins,
 * and by then the file may have been selected.
 */
export function isEncrypted(
  get: Getter,
  { assetId = "", damType, drmProtected }: Partial<SelectedDamFile> = {},
): boolean | undefined {
  if (drmProtected !== undefined || damType !== DamType.LOCAL) return drmProtected;
  const upload = get(uploadQueueAtom).find(({ id }) => isSameStorageKey(id, assetId));
  return upload?.useDrm ?? findStoredFilm(get, assetId)?.drmProtected;
}

/**
 * Why a presentation must not start: it could not carry the protection that the presenter sees switched on.
 * The source may have been chosen before that. A channel is protected, or not, since it was made.
 */
function findObstacle(
  get: Getter,
  option: DeliveryOption,
  file: Partial<SelectedDamFile> = {},
): Obstacle | null {
  const drm = get(drmActiveAtom);
  if (drm && option === "file-mediapackage" && !isDrmMediaPackageAsset(file.assetId)) {
    return { code: "drm_unavailable_for_file", reason: TURN_OFF_DRM_TEXT };
  }
  const kind = file.damType === DamType.LOCAL ? "upload" : "prepare";
  const { disabledReason } = drmStateForUpload(drm, isEncrypted(get, file), kind);
  if (disabledReason) return { code: "drm_unavailable_for_file", reason: disabledReason };
  const state = deliveryOptionState(option, {
    drm,
    forensic: get(forensicActiveAtom),
    drmEnforced: get(drmEnforcedAtom),
    forensicEnforced: get(forensicEnforcedAtom),
    entitlements: protectionAvailability(true),
  });
  const protection = drm ? "drm" : "forensic";
  switch (state.status) {
    case "available":
      return null;
    case "disabled":
      return { code: `${protection}_unsupported_for_source`, reason: state.reason };
    case "hidden": {
      const code = `${protection}_required`;
      return { code, reason: getStreamBlockMessage(code).title };
    }
  }
}

export function protectionBlock(option: DeliveryOption, assetId?: string): BlockMessage | null {
  const obstacle = findObstacle(sharedStore.get, option, { assetId });
  return obstacle && getStreamBlockMessage(obstacle.code);
}

function deliveryOf(source: SelectedSource): DeliveryOption {
  switch (source.type) {
    case "dam":
      return deliveryOptionForStreamMode(StreamMode.DAM, source.damFile.damType);
    case "miris":
      return "miris";
    case "screenshare":
      return "buffered-screenshare";
    default:
      return ENGINE_DELIVERY[source.type];
  }
}

/** A copy that is being prepared again. */
function preparationText(get: Getter, file: SelectedDamFile): string | undefined {
  const isInChannel = file.damType === DamType.MEDIAPACKAGE;
  const next = findReplacement(get(uploadQueueAtom), providerIdOf(file), isInChannel);
  return next && `Preparing: ${next.progress}%`;
}

/** Why the selected source can't be presented next, as its row says it. */
export const selectionObstacleAtom = atom((get): string | undefined => {
  const source = get(selectedSourceAtom);
  if (!source) return undefined;
  const preparing = source.damFile && preparationText(get, source.damFile);
  return preparing ?? findObstacle(get, deliveryOf(source), source.damFile)?.reason;
});

/** The same for a capture of this page that is sent in real time. */
export const realTimeObstacleAtom = atom((get) => findObstacle(get, "screen-webrtc")?.reason);

const chosenProtections = () =>
  [
    sharedStore.get(drmActiveAtom) && "drm",
    sharedStore.get(hardwareDrmActiveAtom) && "hardware-drm",
    sharedStore.get(forensicActiveAtom) && "forensic",
  ].filter((one) => one !== false);

/** A channel with DRM is presented with it, whatever is chosen. */
const DRM_CHANNEL = "drm-channel";

/** Returns the function that notes what is chosen now: until the seat is granted, the room still has the former protection. */
export function takeStartProtection(assetId?: string): () => void {
  const ofFile = isDrmMediaPackageAsset(assetId) ? [DRM_CHANNEL] : [];
  const protections = [...chosenProtections(), ...ofFile].join();
  return () => startProtectionRecord.write(protections);
}

const protectionsAtStart = () => startProtectionRecord.read()?.split(",") ?? [];
const hadDrmAtStart = () => ["drm", DRM_CHANNEL].some((one) => protectionsAtStart().includes(one));

/** Whether viewers get what is presented now encrypted, whatever is chosen for the next presentation. */
export const isPresentedWithDrmAtom = atom((get) => {
  // Of each presentation anew: the next one can have the same room.
  get(heldRoomAtom);
  return get(publisherRoomIdAtom) !== null && hadDrmAtStart();
});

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
