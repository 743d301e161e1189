import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { setTitlePart } from "../../../platform/pageTitle";
import { preventFreezing } from "../../../platform/preventFreezing";
import { ingestProgressPercent } from "../../../stores/mediaPackageProgress";
import { atom, followAtom } from "../../../stores/sharedStore";
import {
  currentChannelAtom,
  currentUploadAtom,
  mediaPackageQueueAtom,
} from "../../../stores/uploadQueueState";

/** A drive or a network that is away for longer may let the computer sleep: the upload goes on when it wakes. */
const FRUITLESS_MS = 10 * 60_000;

/** What goes to storage or into a channel now. `step` changes with each segment that is stored or converted. */
const uploadingAtom = atom((get) => {
  const upload = get(currentUploadAtom);
  if (upload) return { percent: upload.progress, step: `${upload.id} ${upload.progress} ${upload.pace}` };
  const current = get(currentChannelAtom);
  const item = get(mediaPackageQueueAtom).find(({ id }) => id === current);
  return item && { percent: ingestProgressPercent(item.progress?.pushed), step: item.progress ?? item.id };
});
const isUploadingAtom = atom((get) => get(uploadingAtom) !== undefined);
const stepAtom = atom((get) => get(uploadingAtom)?.step);
const percentAtom = atom((get) => get(uploadingAtom)?.percent);

/** Keeps the computer awake, and the browser from freezing or discarding the page, while it uploads. Returns the function that ends this. */
export function stayAwakeForUploads(): () => void {
  let allowFreezing = () => {};
  let patience: ReturnType<typeof setTimeout> | undefined;
  // An earlier version of the app doesn't know it.
  const setUploading = (isUploading: boolean) => getDesktopBridge()?.setUploading?.(isUploading);
  const ends = [
    followAtom(isUploadingAtom, (isUploading) => {
      allowFreezing();
      allowFreezing = isUploading ? preventFreezing() : () => {};
    }),
    followAtom(stepAtom, (step) => {
      clearTimeout(patience);
      setUploading(step !== undefined);
      patience = setTimeout(() => setUploading(false), FRUITLESS_MS);
    }),
    // Chrome's Memory Saver discards hidden tabs, but none that changes its title.
    followAtom(percentAtom, (percent) => setTitlePart("upload", percent === undefined ? "" : `${percent} %`)),
  ];
  return () => {
    for (const end of ends) end();
    allowFreezing();
    clearTimeout(patience);
    setUploading(false);
    setTitlePart("upload", "");
  };
}
