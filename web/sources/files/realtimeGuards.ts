import { assetIdOf, isSameStorageKey, isUnderWay, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { fileReadinessByName } from "../../media/info/readiness";
import { CANCELS_BUFFERING_TEXT } from "../../policy/bufferModes";
import { activeDamAssetIdAtom, streamingLoadingDirectionAtom } from "../../stores/activityState";
import { isPresentingAtom } from "../../stores/presentation";
import { fileNameOf, selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { effectiveStreamModeAtom, filePathsAtom } from "../../streaming/store/streamingState";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { DialogKind, dialogs } from "../../ui/dialogs";

/** Whether starting the selected source would send it in real time, in competition with an upload. */
export function shouldGuardRealtimeStart(): boolean {
  if (sharedStore.get(effectiveStreamModeAtom) !== StreamMode.WebRTC) return false;
  const name = fileNameOf(sharedStore.get(selectedSourceAtom));
  return !name || !fileReadinessByName(name, sharedStore.get(uploadQueueAtom), []).isReady;
}

/** What needs this computer's uplink, also between two tries. Cloud files are prepared by the service. */
const runningUploads = () =>
  sharedStore.get(uploadQueueAtom).filter((item) => item.source === DamType.LOCAL && isUnderWay(item));

/** Ends these uploads. Their files go out in real time from now on, as far as the engine can open them. */
function cancelBuffering(items: readonly UploadQueueItem[]): void {
  for (const item of items) {
    void uploadQueue.discardUpload(item);
    const { source, fileName, file, fileSize, duration, thumbnailUrl } = item;
    streamingStoreActions.setPerFileStreamMode(fileName, StreamMode.WebRTC);
    const localFilePath = sharedStore.get(filePathsAtom).get(fileName) ?? item.localFilePath;
    if (!localFilePath) continue;
    streamingStoreActions.setFilePath(fileName, localFilePath);
    const facts = { file, fileSize, duration, thumbnailUrl, localFilePath };
    uploadQueue.addToQueue({ source, fileName, ...facts, uploadDeferred: true });
  }
}

/** The engine sends, or will in a moment: a switch passes through a moment in which nothing is live. */
const isUplinkNeededAtom = atom(
  (get) => get(isNativePublishActiveAtom) || get(streamingLoadingDirectionAtom) === "switching",
);

/** Returns the function that lets the files which wait now begin, as soon as nothing is sent in real time. */
function holdWaitingUploads(): () => void {
  const waiting = sharedStore.get(uploadQueueAtom).filter((item) => !isUnderWay(item));
  const setHeld = (waitsForUplink: boolean) => {
    for (const { id } of waiting) uploadQueue.updateItem(id, { waitsForUplink });
  };
  setHeld(true);
  return () => {
    if (!sharedStore.get(isUplinkNeededAtom)) return setHeld(false);
    const unsubscribe = sharedStore.sub(isUplinkNeededAtom, () => {
      if (sharedStore.get(isUplinkNeededAtom)) return;
      unsubscribe();
      setHeld(false);
    });
  };
}

/** Runs `proceed`; while something is being uploaded, only after the presenter has agreed to cancel that. */
export async function guardStartRealtime(
  proceed: () => Promise<unknown>,
  onCancel?: () => void,
): Promise<void> {
  if (runningUploads().length === 0) {
    await proceed();
    return;
  }
  dialogs.open(DialogKind.Confirm, {
    title: "Stop buffering?",
    body: `${CANCELS_BUFFERING_TEXT} Continue?`,
    confirmLabel: "Continue",
    onCancel,
    async onConfirm() {
      const endHold = holdWaitingUploads();
      // Read now: an upload may have finished while the dialog was open.
      const running = runningUploads();
      const isPresented = (item: UploadQueueItem) =>
        isSameStorageKey(sharedStore.get(activeDamAssetIdAtom), assetIdOf(item));
      cancelBuffering(running.filter((item) => !isPresented(item)));
      try {
        await proceed();
      } finally {
        endHold();
      }
      // The file that the room was showing goes last: its removal would have ended the presentation.
      const unfinished = runningUploads().filter(({ id }) => running.some((one) => one.id === id));
      cancelBuffering(unfinished.filter((item) => !isPresented(item)));
    },
  });
}

/** While something is presented, another source goes on the air as soon as it is selected. */
export const guardRealtimeSwitch = (select: () => Promise<unknown>): Promise<unknown> =>
  sharedStore.get(isPresentingAtom) ? guardStartRealtime(select) : select();
