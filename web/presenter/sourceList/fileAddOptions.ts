import { isVideoFileName } from "../../lib/fileNames";
import { isChannelModeAtom, isDeliveryKnownAtom } from "../../policy/bufferState";
import { addLocalFiles, type FilePickOptions } from "../../sources/files/addLocalFiles";
import { localFileRowsAtom } from "../../sources/files/localFileRows";
import { factsOf, listFiles, localPathOf } from "../../sources/files/pickedFile";
import { isReadyItemId } from "../../sources/rows/readyItems";
import { presentationAtom } from "../../stores/presentation";
import { atom, sharedStore, untilTrue } from "../../stores/sharedStore";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { placeOfPicked } from "../../stores/uploadRules";
import { streaming } from "../../streaming/streaming";
import { channelFileRowsAtom } from "./channelFileRows";

export const fileAddOptions = (): FilePickOptions => ({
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
  await addLocalFiles(files, fileAddOptions());
  const first = files.find(({ name }) => isVideoFileName(name));
  // A film for a channel can be selected as soon as it has one.
  const isClaiming = ({ status, file }: MediaPackageItem) => status === "claiming" && file === first;
  await untilTrue(atom((get) => !get(mediaPackageQueueAtom).some(isClaiming)));
  if (!first || !isLatest() || !isNothingLive()) return;
  const picked = { ...factsOf({ file: first, path: localPathOf(first) }), isRealTime: true };
  const { row: listed } = placeOfPicked(picked, listFiles());
  const rowsAtom = sharedStore.get(isChannelModeAtom) ? channelFileRowsAtom : localFileRowsAtom;
  const row = sharedStore.get(rowsAtom).find(({ item }) => isReadyItemId(item, listed?.id));
  if (row && !row.item.disabledReason && row.item.status !== "failed") row.select();
}
