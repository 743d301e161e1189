import { FileBufferMode } from "../../../policy/bufferModes";
import { fileBufferModeAtom, nextFileBufferModeAtom } from "../../../policy/bufferState";
import { sharedStore } from "../../../stores/sharedStore";
import { type FilePickOptions, openFilePicker } from "../../files/addLocalFiles";
import { addBrowserFiles, listBrowserFiles } from "../../presenting/browserFiles";

function pickOptions(): FilePickOptions {
  const mode = sharedStore.get(fileBufferModeAtom);
  // During a presentation that stores its films, a change that rules this out counts at once.
  const next = mode === FileBufferMode.S3 ? sharedStore.get(nextFileBufferModeAtom) : mode;
  return {
    source: "meeting-room-add-video",
    // What isn't to be buffered is played by the browser.
    ...(next === FileBufferMode.MANUAL && { onFilesSelected: addBrowserFiles, listFiles: listBrowserFiles }),
  };
}

/** The file picker of a meeting's Present panel. */
export const pickVideoFiles = () => openFilePicker(pickOptions);
