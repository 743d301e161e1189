import { damApi } from "../../../api/damApi";
import { backoffMs } from "../../../lib/backoff";
import { mayPass } from "../../../lib/retry";
import { isReadable } from "../../../media/container/sourceFile";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { atom, followAtom, sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadsAtom } from "../../../stores/uploadQueueState";
import { ReadGrant } from "../resume/ReadGrant";
import { createRangeFile } from "../resume/resumeBufferedUploadItem";
import { isSameGrantedFile } from "../resume/resumeRecord";
import { isLeftBehind } from "./unsentRemovals";
import { uploadQueue } from "./uploadQueue";

const FIRST_PAUSE_MS = 1_000;
const MAX_PAUSE_MS = 30_000;

const missingAtom = atom((get) =>
  get(uploadsAtom).filter(({ waitsFor }) => waitsFor === "file" || waitsFor === "page"),
);
const isAnyMissingAtom = atom((get) => get(missingAtom).length > 0);

/**
 * Looks for files that couldn't be read, and for uploads of other pages: neither a drive that is back nor a closed page
 * raises an event. `onChanged` hears of each upload whose file was changed meanwhile. Returns the stop function.
 */
export function followMissingFiles(onChanged: (id: string) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let looking = new AbortController();
  const lookAfterPause = (looks: number, { signal } = looking) => {
    timer = setTimeout(
      async () => {
        // On a drive that doesn't answer, several looks at once would keep the desktop process from reading any file.
        for (const missing of sharedStore.get(missingAtom)) await lookFor(missing, onChanged);
        if (!signal.aborted) lookAfterPause(looks + 1);
      },
      backoffMs(looks, FIRST_PAUSE_MS, MAX_PAUSE_MS),
    );
  };
  const stop = () => {
    clearTimeout(timer);
    looking.abort();
    looking = new AbortController();
  };
  const unfollow = followAtom(isAnyMissingAtom, (isAny) => {
    stop();
    if (isAny) lookAfterPause(1);
  });
  return () => {
    unfollow();
    stop();
  };
}

/** Whether another page or computer of this person uploads a film of this name. Rejects during an outage. */
export async function isBusyElsewhere(fileName: string): Promise<boolean> {
  try {
    const { exists, transcodingStatus } = await damApi.checkFileExists(fileName);
    return exists && transcodingStatus === "processing" && !isLeftBehind(fileName);
  } catch (error) {
    if (mayPass(error)) throw error;
    return false;
  }
}

async function lookFor(
  { id, file, fileName, waitsFor }: UploadQueueItem,
  onChanged: (id: string) => void,
): Promise<void> {
  if (waitsFor === "page") {
    if (!(await isBusyElsewhere(fileName).catch(() => true))) uploadQueue.tell(id, { type: "found" });
    return;
  }
  if (!file) return;
  const known = ReadGrant.find(id)?.source;
  const files = getDesktopBridge()?.files;
  const found = known && (await files?.stat(known.path).catch(() => null));
  // It can have been removed or picked again meanwhile.
  const isListed = () => uploadQueue.getItemById(id)?.file === file;
  if (!isListed()) return;
  if (found && !isSameGrantedFile(known, found)) return onChanged(id);
  if (!(await isReadable(file))) {
    if (!found || !files) return;
    // The drive is back, but the browser doesn't take its file for the same one.
    const { name, type } = file;
    const again = createRangeFile({ ...known, name, type }, files);
    // Another program can still keep it to itself.
    if (!(await isReadable(again)) || !isListed()) return;
    uploadQueue.updateItem(id, { file: again });
  }
  uploadQueue.tell(id, { type: "found" });
}
