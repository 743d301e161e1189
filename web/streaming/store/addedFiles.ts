import { atom } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { StreamMode } from "../../stores/vocabulary";

/*
 * What was added from this computer, by file name. Another cut can have the same name: these are for what a screen shows,
 * and whatever decides asks the upload queue.
 */
export const perFileStreamModesAtom = atom(
  (get): ReadonlyMap<string, StreamMode> =>
    new Map(
      get(uploadQueueAtom).map(({ fileName, uploadDeferred }) => [
        fileName,
        uploadDeferred ? StreamMode.WebRTC : StreamMode.DAM,
      ]),
    ),
);
export const filePathsAtom = atom(
  (get): ReadonlyMap<string, string> =>
    new Map(
      get(uploadQueueAtom).flatMap(({ fileName, localFilePath }) =>
        localFilePath ? [[fileName, localFilePath]] : [],
      ),
    ),
);
/** @public */
export const filePathsAtomRead = atom((get) => get(filePathsAtom));
