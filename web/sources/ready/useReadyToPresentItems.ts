import { fileBufferModeAtom } from "../../policy/bufferState";
import { drmActiveAtom, drmEnforcedAtom, forensicActiveAtom } from "../../policy/securityState";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../stores/activityState";
import { localFileListAtom } from "../../stores/browserFileList";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { useAtomValue } from "../../stores/sharedStore";
import { promptForGraphicsAcceleration } from "../../streaming/promptForGraphicsAcceleration";
import { isPresentedWithDrmAtom } from "../../streaming/protectionBlock";
import { useCloudReadyList } from "../cloud/preparation/useCloudReadyList";
import { pressUpload } from "../files/pressUpload";
import type { ReadyItem } from "../rows/readyItem";
import { browserFileToReadyItem, readyItemDamRef } from "../rows/readyItems";
import type { ReadyList } from "../rows/readyList";
import { mergeReadyItems } from "./mergeReadyItems";
import { useChannelReadyList } from "./useChannelReadyList";
import { useUploadReadyList } from "./useUploadReadyList";

/**
 * Every file that can be presented from a meeting, as one "Now playing" row and one ordered list. Rows of the
 * browser's own files are listed here, but presented and removed by the caller.
 */
export function useReadyToPresentItems() {
  const channels = useChannelReadyList();
  const lists: ReadyList[] = [useUploadReadyList(), channels, useCloudReadyList()];
  const browserFiles = useAtomValue(localFileListAtom);
  const selected = useAtomValue(selectedSourceAtom);
  const activeAssetId = useAtomValue(activeDamAssetIdAtom);
  const selectedId = browserFiles.selectedId ?? selected?.damFile?.assetId;
  const listOf = ({ source }: ReadyItem) => lists.find(({ sources }) => sources.includes(source));

  const rows = mergeReadyItems(
    [...lists.flatMap(({ items }) => items), ...browserFiles.files.map(browserFileToReadyItem)],
    {
      isDrmOn: useAtomValue(drmActiveAtom),
      isDrmEnforced: useAtomValue(drmEnforcedAtom),
      isForensicOn: useAtomValue(forensicActiveAtom),
      bufferMode: useAtomValue(fileBufferModeAtom),
      presentedAssetIds: [useAtomValue(meetingDamAssetIdAtom), activeAssetId],
      presentingId: browserFiles.presentingId,
      isPresentedWithDrm: useAtomValue(isPresentedWithDrmAtom),
      selected,
    },
  );

  return {
    ...rows,
    inFlightDrmChannelId: channels.inFlightDrmChannelId,
    inFlightDrmProbe: channels.inFlightDrmProbe,
    selectedId,
    isLoading: lists.some(({ isLoading }) => isLoading),
    /** Whether a click selects the row. May open the dialog that says why not, and moves an upload to the front. */
    canPick: (item: ReadyItem): boolean =>
      item.selectable &&
      !promptForGraphicsAcceleration(readyItemDamRef(item)?.assetId ?? "") &&
      pressUpload(item.id),
    async select(item: ReadyItem): Promise<void> {
      if (item.selectable) await listOf(item)?.select(item);
    },
    async remove(item: ReadyItem): Promise<void> {
      await listOf(item)?.remove(item);
    },
    retry(item: ReadyItem): void {
      if (item.status === "failed") listOf(item)?.retry(item);
    },
  };
}
