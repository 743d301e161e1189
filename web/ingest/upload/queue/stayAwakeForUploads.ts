import { desktopBridge } from "../../../platform/desktopBridge";
import { setTitlePart } from "../../../platform/pageTitle";
import { preventFreezing } from "../../../platform/preventFreezing";
import { atom, followAtom } from "../../../stores/sharedStore";
import { currentUploadAtom } from "../../../stores/uploadQueueState";

/** A drive or a network that is away for longer may let the computer sleep: the upload goes on when it wakes. */
const FRUITLESS_MS = 10 * 60_000;

const currentProgressAtom = atom((get) => get(currentUploadAtom)?.progress);
const isUploadingAtom = atom((get) => get(currentUploadAtom) !== null);
/** Changes with each segment that is stored. */
const storedAtom = atom((get) => {
  const { id, progress, pace } = get(currentUploadAtom) ?? {};
  return id && `${id} ${progress} ${pace}`;
});

/** Keeps the computer awake, and the browser from freezing or discarding the page, while it uploads. Returns the function that ends this. */
export function stayAwakeForUploads(): () => void {
  let allowFreezing = () => {};
  let patience: ReturnType<typeof setTimeout> | undefined;
  // An earlier version of the app doesn't know it.
  const setUploading = (isUploading: boolean) => desktopBridge()?.setUploading?.(isUploading);
  const ends = [
    followAtom(isUploadingAtom, (isUploading) => {
      allowFreezing();
      allowFreezing = isUploading ? preventFreezing() : () => {};
    }),
    followAtom(storedAtom, (stored) => {
      clearTimeout(patience);
      setUploading(stored !== undefined);
      patience = setTimeout(() => setUploading(false), FRUITLESS_MS);
    }),
    // Chrome's Memory Saver discards hidden tabs, but none that changes its title.
    followAtom(currentProgressAtom, (progress) =>
      setTitlePart("upload", progress === undefined ? "" : `${progress} %`),
    ),
  ];
  return () => {
    for (const end of ends) end();
    allowFreezing();
    clearTimeout(patience);
    setUploading(false);
    setTitlePart("upload", "");
  };
}
