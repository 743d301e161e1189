import { isSameName, isVideoFileName } from "../../lib/fileNames";
import { isChannelModeAtom, isDeliveryKnownAtom } from "../../policy/bufferState";
import { type LocalFileRow, localFileRowsAtom } from "../../sources/files/localFileRows";
import { findListedFile, type PickedFile } from "../../sources/files/pickedFile";
import { addLocalFiles, type LocalFileSelectOptions } from "../../sources/files/useLocalFileSelect";
import { presentationAtom } from "../../stores/presentation";
import { atom, sharedStore, untilTrue } from "../../stores/sharedStore";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { streaming } from "../../streaming/streaming";
import { channelFileRowsAtom } from "./channelFileRows";

export const fileAddOptions = (): LocalFileSelectOptions => ({
  source: sharedStore.get(isChannelModeAtom) ? "present_panel_mp" : "present_panel_inline",
});

/** After the press of Stop, what is selected waits until all has ended. */
const isNothingLive = () => ["idle", "stopping"].includes(sharedStore.get(presentationAtom).phase);

/**
 * Takes files also while the entry for files is still closed, and adds them once that opens. While nothing is live, the
 * next start takes the first one, whatever was selected.
 */
export async function addDroppedFiles(files: readonly File[]): Promise<void> {
  // At once: what is chosen while this waits counts more.
  const isLatest = isNothingLive() ? streaming.noteChoice() : () => false;
  await untilTrue(isDeliveryKnownAtom);
  const isChannelMode = sharedStore.get(isChannelModeAtom);
  const first = files.find(({ name }) => isVideoFileName(name));
  const isFirst = (name: string) => isSameName(first?.name, name);

  async function selectFirst(): Promise<void> {
    // A film for a channel can be selected as soon as it has one.
    const isClaiming = ({ name, status }: MediaPackageItem) => status === "claiming" && isFirst(name);
    await untilTrue(atom((get) => !get(mediaPackageQueueAtom).some(isClaiming)));
    if (!isLatest() || !isNothingLive()) return;
    const isRow = ({ item }: LocalFileRow) => isFirst(item.name);
    // Its former version stands below it, but above it in channel mode.
    const row = isChannelMode
      ? sharedStore.get(channelFileRowsAtom).findLast(isRow)
      : sharedStore.get(localFileRowsAtom).find(isRow);
    if (row && !row.item.disabledReason && row.item.status !== "failed") row.select();
  }
  // Not before a question is answered: the listed film of that name may be another one.
  const noteListed = (listed: readonly File[]) => void (first && listed.includes(first) && selectFirst());

  await addLocalFiles(files, {
    ...fileAddOptions(),
    onFilesAdded: noteListed,
    findListed(name, isForRealTime) {
      const entry = findListedFile(name, isForRealTime);
      const adopt = (picked: PickedFile) => {
        entry?.adopt(picked);
        noteListed([picked.file]);
      };
      return entry && { ...entry, adopt };
    },
  });
}
