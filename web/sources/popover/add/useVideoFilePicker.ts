import { FileBufferMode } from "../../../policy/bufferModes";
import { useFileBufferMode } from "../../../policy/useBufferModes";
import { useLocalFileSelect } from "../../files/useLocalFileSelect";
import { addBrowserFiles, listBrowserFiles } from "../../presenting/browserFiles";

/** The file picker of a meeting's Present panel. What isn't to be buffered is played by the browser. */
export function useVideoFilePicker(): () => Promise<void> {
  const { mode, nextMode } = useFileBufferMode();
  // During a presentation that stores its films, a change that rules this out counts at once.
  const isRealTime = (mode === FileBufferMode.S3 ? nextMode : mode) === FileBufferMode.MANUAL;
  const { openFilePicker } = useLocalFileSelect({
    source: "meeting-room-add-video",
    ...(isRealTime && {
      onFilesSelected: addBrowserFiles,
      listFiles: listBrowserFiles,
    }),
  });
  return openFilePicker;
}
