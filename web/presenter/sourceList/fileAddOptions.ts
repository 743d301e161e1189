import { isDeliveryKnownAtom } from "../../policy/bufferState";
import { isChannelModeAtom } from "../../sources/channels/channelFiles";
import { addLocalFiles, type LocalFileSelectOptions } from "../../sources/files/useLocalFileSelect";
import { sharedStore, untilTrue } from "../../stores/sharedStore";

export const fileAddOptions = (): LocalFileSelectOptions => ({
  source: sharedStore.get(isChannelModeAtom) ? "present_panel_mp" : "present_panel_inline",
});

/** Takes a file also while the entry for files is still closed, and adds it once that opens. */
export async function addDroppedFile(file: File): Promise<void> {
  await untilTrue(isDeliveryKnownAtom);
  await addLocalFiles([file], fileAddOptions());
}
