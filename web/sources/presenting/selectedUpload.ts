import { findUploadOf } from "../../ingest/upload/queue/uploadQueue";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { isSelectedChannelReadyAtom } from "../channels/servedChannels";

/** The upload of the selected file, while its copy at the service is incomplete. */
const selectedUploadAtom = atom((get) =>
  findUploadOf(get(uploadQueueAtom), get(selectedSourceAtom)?.damFile?.assetId),
);

/** The selected file waits for its first segments. */
export const isSelectionBufferingAtom = atom((get) => {
  const status = get(selectedUploadAtom)?.status;
  return status === "queued" || status === "uploading" || !get(isSelectedChannelReadyAtom);
});

/** Viewers could load the selected file. */
export const isSelectionPlayableAtom = atom(
  (get) => !get(isSelectionBufferingAtom) && get(selectedUploadAtom)?.status !== "failed",
);
