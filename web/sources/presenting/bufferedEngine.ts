import { assetIdOf, isSameStorageKey } from "../../ingest/upload/queue/uploadQueue";
import { meetingDamAssetIdAtom } from "../../stores/activityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { isBufferedLiveAtom } from "../../streaming/store/liveState";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { isSelectedChannelReadyAtom } from "../channels/selectedChannelGate";
import type { PresentEngine } from "./presentEngine";

/** The upload of the selected file, while its copy at the service is incomplete. */
const selectedUploadAtom = atom((get) => {
  const assetId = get(selectedSourceAtom)?.damFile?.assetId;
  return get(uploadQueueAtom).find((item) => isSameStorageKey(assetId, assetIdOf(item)));
});

/** The selected file waits for its first segments. */
export const isSelectionBufferingAtom = atom((get) => {
  const status = get(selectedUploadAtom)?.status;
  return status === "queued" || status === "uploading" || !get(isSelectedChannelReadyAtom);
});

/** Files that viewers load from storage. */
export const bufferedEngine: PresentEngine = {
  isLiveAtom: atom((get) => get(isBufferedLiveAtom) || get(meetingDamAssetIdAtom) !== null),
  isReadyAtom: atom(
    (get) =>
      get(selectedSourceAtom)?.type === "dam" &&
      !get(isSelectionBufferingAtom) &&
      get(selectedUploadAtom)?.status !== "failed",
  ),
  start: streaming.toggleStreaming,
  release() {
    if (sharedStore.get(selectedSourceAtom)?.type === "dam") streamingStoreActions.setSelectedSource(null);
  },
};
