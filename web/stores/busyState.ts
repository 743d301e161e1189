import { isPresentationUnderWayAtom, isPresentingAtom } from "./presentation";
import { atom } from "./sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "./uploadQueueState";

export type BusyReason = "presenting" | "starting-or-stopping" | "uploading";

/** What a reload or an update would destroy. */
export const desktopBusyReasonAtom = atom((get): BusyReason | null => {
  if (get(isPresentingAtom)) return "presenting";
  if (get(isPresentationUnderWayAtom)) return "starting-or-stopping";
  const isUploading = get(uploadQueueAtom).some(
    // A real-time file is listed as queued, and never uploaded.
    ({ status, uploadDeferred }) =>
      ["uploading", "processing", "queued"].includes(status) && !(status === "queued" && uploadDeferred),
  );
  const isIngesting = get(mediaPackageQueueAtom).some(({ status }) =>
    ["claiming", "queued", "ingesting"].includes(status),
  );
  return isUploading || isIngesting ? "uploading" : null;
});
