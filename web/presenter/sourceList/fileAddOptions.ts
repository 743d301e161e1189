import { isDeliveryKnownAtom } from "../../policy/bufferState";
import { isChannelModeAtom } from "../../sources/channels/channelFiles";
import { isDuplicateLocalFile } from "../../sources/files/localFileRows";
import { addLocalFiles, type LocalFileSelectOptions } from "../../sources/files/useLocalFileSelect";
import { sharedStore, untilTrue } from "../../stores/sharedStore";

const INTO_STORAGE: LocalFileSelectOptions = {
  source: "present_panel_inline",
  isDuplicateFile: isDuplicateLocalFile,
};
/** The channels' queue refuses duplicates itself. */
const INTO_CHANNELS: LocalFileSelectOptions = { source: "present_panel_mp" };

/** Where picked and dropped files go in the present buffer mode. */
export const fileAddOptions = (): LocalFileSelectOptions =>
  sharedStore.get(isChannelModeAtom) ? INTO_CHANNELS : INTO_STORAGE;

/** Takes a file also while the entry for files is still closed, and adds it once that opens. Ignores a listed one. */
export async function addDroppedFile(file: File): Promise<void> {
  await untilTrue(isDeliveryKnownAtom);
  const options = fileAddOptions();
  if (!options.isDuplicateFile?.(file.name)) await addLocalFiles([file], options);
}
