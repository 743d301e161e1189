import { baseFileName } from "../../../lib/fileNames";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../../stores/activityState";
import { localFileListAtom } from "../../../stores/browserFileList";
import { isPresentingAtom } from "../../../stores/presentation";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { SourceType } from "../../../stores/vocabulary";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { streaming } from "../../../streaming/streaming";

/** Ends the presentation of a stored file that is removed, and its selection. */
export async function withdrawFile(id: string): Promise<void> {
  // The service may name a file with its folder.
  await withdrawFiles((key) => baseFileName(key) === baseFileName(id));
}

/**
 * Deselects removed files; `end` also ends their presentation. A new upload selects itself, even beside a screen or a
 * browser's file that is live: that one goes on, with its watermark.
 */
export async function withdrawFiles(
  isRemoved: (assetIdOrPath: string) => boolean,
  end = streaming.resetStreaming,
): Promise<void> {
  const selected = sharedStore.get(selectedSourceAtom);
  const selectedId = selected?.damFile?.assetId;
  const activeId = sharedStore.get(activeDamAssetIdAtom);
  const isFileLive = activeId !== null || sharedStore.get(meetingDamAssetIdAtom) !== null;
  const isOtherChosen =
    sharedStore.get(isPresentingAtom) || sharedStore.get(localFileListAtom).selectedId !== null;
  if (isOtherChosen && !isFileLive) {
    if (selectedId && isRemoved(selectedId)) streamingStoreActions.setSelectedSource(null);
    return;
  }
  const filePath = selected?.type === SourceType.File ? selected.filePath : undefined;
  if ([activeId, selectedId, filePath].some((key) => key && isRemoved(key))) await end();
}
