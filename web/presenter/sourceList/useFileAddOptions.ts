import { addMediaPackageFiles } from "../../ingest/channel/queue/mediaPackageQueue";
import { isChannelModeAtom } from "../../sources/channels/channelFiles";
import { isDuplicateLocalFile } from "../../sources/files/localFileRows";
import type { LocalFileSelectOptions } from "../../sources/files/useLocalFileSelect";
import { useAtomValue } from "../../stores/sharedStore";

const INTO_STORAGE: LocalFileSelectOptions = {
  source: "present_panel_inline",
  isDuplicateFile: isDuplicateLocalFile,
};
/** The queue itself refuses duplicates and what no longer fits. */
const INTO_CHANNELS: LocalFileSelectOptions = {
  source: "present_panel_mp",
  onFilesSelected: (files) => void addMediaPackageFiles(files),
};

/** Where picked and dropped files go in the present buffer mode. */
export const useFileAddOptions = (): LocalFileSelectOptions =>
  useAtomValue(isChannelModeAtom) ? INTO_CHANNELS : INTO_STORAGE;
