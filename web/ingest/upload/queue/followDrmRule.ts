import { combineEnds } from "../../../lib/combineEnds";
import { isSameStorageKey } from "../../../lib/fileNames";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import {
  drmActiveAtom,
  drmChoiceAtom,
  drmDefaultOnAtom,
  drmEnforcedAtom,
  protectionSyncedAtom,
} from "../../../policy/securityState";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { isOwnPresentationKnownAtom } from "../../../stores/meetingRoomState";
import { isFileOnAirAtom } from "../../../stores/presentation";
import { atom, followAtom, sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadsAtom } from "../../../stores/uploadQueueState";
import { hasEnded } from "../../../stores/uploadRules";
import { deselectSource, isFileWith, isSourceInUse } from "../../../streaming/sources";
import { protectUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { Upload } from "../engine/Upload";
import { uploadQueue } from "./uploadQueue";

const defaultAtom = atom((get) => (get(protectionSyncedAtom) ? get(drmDefaultOnAtom) : undefined));

/** When the workspace's default was turned on; 0 if that was before this page. */
let defaultSince = 0;

/** Returns the unsubscribe function. */
function followDefault(): () => void {
  let wasOn: boolean | undefined;
  return followAtom(defaultAtom, (isOn) => {
    if (isOn && wasOn === false) defaultSince = Date.now();
    wasOn = isOn;
  });
}

/** The workspace asks for DRM. Presenters who have turned it on themselves may turn it off again at once. */
const isDrmDueAtom = atom(
  (get) =>
    get(protectionSyncedAtom) &&
    get(drmActiveAtom) &&
    (get(drmEnforcedAtom) || get(drmChoiceAtom) === null) &&
    // A reload of the desktop app keeps the uploads, and the page has to hear first which one is on air.
    (get(isOwnPresentationKnownAtom) || !getDesktopBridge()),
);

/** Changes with what is on air, too: that film can begin anew only afterwards. */
const occasionAtom = atom((get) => (get(isDrmDueAtom) ? (get(activeDamAssetIdAtom) ?? "") : null));

/** Not one that the service can't protect: that would begin anew for ever. */
const isBegunWithoutDrm = ({ id, useDrm }: UploadQueueItem): boolean =>
  useDrm === false && !Upload.find(id)?.drmEnabled;

/**
 * An upload that has begun without DRM could never be shown once the workspace asks for that, so it begins anew. Returns the
 * function that ends this.
 */
export const followDrmRule = () => combineEnds(followDefault(), followAtom(occasionAtom, protectUploads));

function protectUploads(occasion: string | null): void {
  if (occasion === null) return;
  // Under the default, "No protection" was chosen for an upload without DRM, perhaps before a reload.
  const begunBefore = sharedStore.get(drmEnforcedAtom) ? Number.POSITIVE_INFINITY : defaultSince;
  const isFile = (id: string) => isFileWith((key) => isSameStorageKey(key, id));
  const isOnAir = (id: string) => sharedStore.get(isFileOnAirAtom)(id) || isSourceInUse(isFile(id));
  for (const item of sharedStore.get(uploadsAtom)) {
    if (!isBegunWithoutDrm(item) || item.addedAt >= begunBefore) continue;
    if (hasEnded(item) || isOnAir(item.id)) continue;
    deselectSource(isFile(item.id));
    uploadQueue.beginAnew(item);
  }
  protectUnfinishedChannels(begunBefore, isOnAir);
}
