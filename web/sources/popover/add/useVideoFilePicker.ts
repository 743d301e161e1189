import { FileBufferMode } from "../../../policy/bufferModes";
import { useFileBufferMode } from "../../../policy/useBufferModes";
import { useLocalFileSelect } from "../../files/useLocalFileSelect";
import { addBrowserFiles, listBrowserFiles } from "../../presenting/browserFiles";

/** Where picked files go in each mode. Without an entry the picker buffers them itself. */
const TAKE_FILES: Partial<Record<FileBufferMode, typeof addBrowserFiles>> = {
  [FileBufferMode.MANUAL]: addBrowserFiles,
};

/** The file picker of a meeting's Present panel. */
export function useVideoFilePicker(): () => Promise<void> {
  const takeFiles = TAKE_FILES[useFileBufferMode().mode];
  const { openFilePicker } = useLocalFileSelect({
    source: "meeting-room-add-video",
    ...(takeFiles && {
      onFilesSelected: (files, _path, next) => takeFiles(files, next),
      listFiles: listBrowserFiles,
    }),
  });
  return openFilePicker;
}
