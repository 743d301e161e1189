import { preventFreezing } from "../../../platform/preventFreezing";
import { atom, followAtom } from "../../../stores/sharedStore";
import { currentUploadAtom } from "../../../stores/uploadQueueState";

const currentProgressAtom = atom((get) => get(currentUploadAtom)?.progress);
const isUploadingAtom = atom((get) => get(currentUploadAtom) !== null);

/** Keeps the browser from freezing or discarding a page that uploads. Returns the function that ends this. */
export function stayAwakeForUploads(): () => void {
  const { title } = document;
  let allowFreezing = () => {};
  const ends = [
    followAtom(isUploadingAtom, (isUploading) => {
      allowFreezing();
      allowFreezing = isUploading ? preventFreezing() : () => {};
    }),
    // Chrome's Memory Saver discards hidden tabs, but none that changes its title.
    followAtom(currentProgressAtom, (progress) => {
      document.title = progress === undefined ? title : `${progress} %`;
    }),
  ];
  return () => {
    for (const end of ends) end();
    allowFreezing();
    document.title = title;
  };
}
