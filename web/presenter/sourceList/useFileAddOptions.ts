import { isChannelModeAtom } from "../../sources/channels/channelFiles";
import { isDuplicateLocalFile } from "../../sources/files/localFileRows";
import type { LocalFileSelectOptions } from "../../sources/files/useLocalFileSelect";
import { useAtomValue } from "../../stores/sharedStore";

const INTO_STORAGE: LocalFileSelectOptions = {
  source: "present_panel_inline",
  isDuplicateFile: isDuplicateLocalFile,
};
/** The channels' queue refuses duplicates itself. */
const INTO_CHANNELS: LocalFileSelectOptions = { source: "present_panel_mp" };

/** Where picked and dropped files go in the present buffer mode. */
export const useFileAddOptions = (): LocalFileSelectOptions =>
  useAtomValue(isChannelModeAtom) ? INTO_CHANNELS : INTO_STORAGE;
