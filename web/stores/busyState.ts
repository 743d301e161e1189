import {
  activeDamAssetIdAtom,
  isMirisStreamingAtom,
  isPresentingAtom,
  isScreensharingAtom,
  isStreamingLoadingAtom,
  meetingDamAssetIdAtom,
} from "./activityState";
import { type Atom, atom } from "./sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "./uploadQueueState";

export type BusyReason = "presenting" | "starting-or-stopping" | "uploading";

const presentingAtoms: readonly Atom<unknown>[] = [
  isPresentingAtom,
  activeDamAssetIdAtom,
  meetingDamAssetIdAtom,
  isScreensharingAtom,
  isMirisStreamingAtom,
];

/** What a reload or an update would destroy. */
export const desktopBusyReasonAtom = atom((get): BusyReason | null => {
  if (presentingAtoms.some((presenting) => Boolean(get(presenting)))) return "presenting";
  if (get(isStreamingLoadingAtom)) return "starting-or-stopping";
  const isUploading = get(uploadQueueAtom).some(({ status }) =>
    ["uploading", "processing", "queued"].includes(status),
  );
  const isIngesting = get(mediaPackageQueueAtom).some(({ status }) =>
    ["claiming", "queued", "ingesting"].includes(status),
  );
  return isUploading || isIngesting ? "uploading" : null;
});
