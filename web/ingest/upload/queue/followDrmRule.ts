import { isSameStorageKey } from "../../../lib/fileNames";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import {
  drmActiveAtom,
  drmChoiceAtom,
  drmEnforcedAtom,
  protectionSyncedAtom,
} from "../../../policy/securityState";
import { workAtom } from "../../../stores/activityState";
import { isOwnPresentationKnownAtom } from "../../../stores/meetingRoomState";
import { isFileOnAirAtom } from "../../../stores/presentation";
import { atom, followAtom, sharedStore } from "../../../stores/sharedStore";
import { type DrmAtStart, type UploadQueueItem, uploadsAtom } from "../../../stores/uploadQueueState";
import { hasEnded } from "../../../stores/uploadRules";
import { deselectSource, isFileWith, isSourceInUse } from "../../../streaming/sources";
import { toast } from "../../../ui/toast";
import { protectUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { Upload } from "../engine/Upload";
import { uploadQueue } from "./uploadQueue";

/** The workspace asks for DRM. Presenters who have turned it on themselves may turn it off again at once. */
const isDrmDueAtom = atom(
  (get) =>
    get(protectionSyncedAtom) &&
    get(drmActiveAtom) &&
    (get(drmEnforcedAtom) || get(drmChoiceAtom) === null) &&
    // A reload of the desktop app keeps the uploads, and the page has to hear first which one is on air.
    (get(isOwnPresentationKnownAtom) || !getDesktopBridge()),
);

/** Changes with what is on air, or about to be, too: such a film can begin anew only afterwards. */
const occasionAtom = atom((get) =>
  get(isDrmDueAtom) ? { isFileOnAir: get(isFileOnAirAtom), work: get(workAtom) } : null,
);

/** Under a default that was on already, "No protection" was chosen for it. */
const isBegunWithoutDrm = ({ useDrm, wasDrmDefault }: DrmAtStart): boolean =>
  useDrm === false && (sharedStore.get(drmEnforcedAtom) || wasDrmDefault === false);

/** It would begin anew for ever. */
const isUnprotectable = ({ id }: UploadQueueItem): boolean => Upload.find(id)?.drmEnabled === true;

/**
 * An upload that has begun without DRM could never be shown once the workspace asks for that, so it begins anew. Returns the
 * function that ends this.
 */
export const followDrmRule = () =>
  followAtom(occasionAtom, (occasion) => {
    if (!occasion) return;
    const isFile = (id: string) => isFileWith((key) => isSameStorageKey(key, id));
    const isOnAir = (id: string) => occasion.isFileOnAir(id) || isSourceInUse(isFile(id));
    const begunAnew: string[] = [];
    for (const item of sharedStore.get(uploadsAtom)) {
      if (!isBegunWithoutDrm(item) || isUnprotectable(item) || hasEnded(item) || isOnAir(item.id)) continue;
      deselectSource(isFile(item.id));
      uploadQueue.beginAnew(item);
      if (item.file) begunAnew.push(item.fileName);
    }
    begunAnew.push(...protectUnfinishedChannels(isBegunWithoutDrm, isOnAir));
    if (begunAnew.length === 0) return;
    toast.info("Your workspace protects films with DRM now", `Buffering anew: ${begunAnew.join(", ")}`);
  });
