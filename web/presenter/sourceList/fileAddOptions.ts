import { isVideoFileName, normalizeName } from "../../lib/fileNames";
import { isDeliveryKnownAtom } from "../../policy/bufferState";
import { isChannelModeAtom } from "../../sources/channels/channelFiles";
import { localFileRowsAtom } from "../../sources/files/localFileRows";
import { addLocalFiles, type LocalFileSelectOptions } from "../../sources/files/useLocalFileSelect";
import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { sharedStore, untilTrue } from "../../stores/sharedStore";
import { channelFileRowsAtom } from "./channelFileRows";

export const fileAddOptions = (): LocalFileSelectOptions => ({
  source: sharedStore.get(isChannelModeAtom) ? "present_panel_mp" : "present_panel_inline",
});

/**
 * Takes files also while the entry for files is still closed, and adds them once that opens. While nothing is live, the
 * next start takes the first one, whatever was selected.
 */
export async function addDroppedFiles(files: readonly File[]): Promise<void> {
  await untilTrue(isDeliveryKnownAtom);
  const isChannelMode = sharedStore.get(isChannelModeAtom);
  const added = addLocalFiles(files, fileAddOptions());
  // Channels list files at once, and then claim a place for each: meanwhile somebody may choose another film.
  if (!isChannelMode) await added;
  const first = files.find(({ name }) => isVideoFileName(name));
  if (!first || sharedStore.get(isPresentationUnderWayAtom)) return;
  const isDropped = (name: string) => normalizeName(name) === normalizeName(first.name);
  const rows = sharedStore.get(isChannelMode ? channelFileRowsAtom : localFileRowsAtom);
  rows.find(({ item }) => item.selectable && isDropped(item.name))?.select();
}
