import { isSameStorageKey } from "../../../lib/fileNames";
import {
  drmActiveAtom,
  drmChoiceAtom,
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

/** The workspace asks for DRM. Presenters who have turned it on themselves may turn it off again at once. */
const isDrmDueAtom = atom(
  (get) =>
    get(protectionSyncedAtom) &&
    get(drmActiveAtom) &&
    (get(drmEnforcedAtom) || get(drmChoiceAtom) === null) &&
    // After a reload, the page has to hear first what is on air.
    get(isOwnPresentationKnownAtom),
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
export const followDrmRule = () =>
  followAtom(occasionAtom, (occasion) => {
    if (occasion === null) return;
    const isFile = (id: string) => isFileWith((key) => isSameStorageKey(key, id));
    const isOnAir = (id: string) => sharedStore.get(isFileOnAirAtom)(id) || isSourceInUse(isFile(id));
    for (const item of sharedStore.get(uploadsAtom)) {
      if (!isBegunWithoutDrm(item) || hasEnded(item) || isOnAir(item.id)) continue;
      deselectSource(isFile(item.id));
      uploadQueue.beginAnew(item);
    }
    protectUnfinishedChannels(isOnAir);
  });
