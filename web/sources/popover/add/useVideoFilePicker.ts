import { FileBufferMode } from "../../../policy/bufferModes";
import { drmActiveAtom } from "../../../policy/securityState";
import { useFileBufferMode } from "../../../policy/useBufferModes";
import { useAtomValue } from "../../../stores/sharedStore";
import { useLocalFileSelect } from "../../files/useLocalFileSelect";
import { addBrowserFiles, listBrowserFiles } from "../../presenting/browserFiles";

/** The file picker of a meeting's Present panel. What isn't to be buffered is played by the browser. */
export function useVideoFilePicker(): () => Promise<void> {
  const { mode, nextMode } = useFileBufferMode();
  // A presentation keeps its mode, but nothing in real time can carry DRM. And while one stores its films, a change that
  // rules this out counts at once.
  const isNext = useAtomValue(drmActiveAtom) || mode === FileBufferMode.S3;
  const isRealTime = (isNext ? nextMode : mode) === FileBufferMode.MANUAL;
  const { openFilePicker } = useLocalFileSelect({
    source: "meeting-room-add-video",
    ...(isRealTime && {
      onFilesSelected: addBrowserFiles,
      listFiles: listBrowserFiles,
    }),
  });
  return openFilePicker;
}
