import type { GrantedFile } from "../../../src/shared/desktopApi";
import { isSameGrantedFile } from "../../ingest/upload/resume/resumeRecord";
import { backoffMs } from "../../lib/backoff";
import { delay } from "../../lib/delay";
import { retry } from "../../lib/retry";
import { desktopBridge } from "../../platform/desktopBridge";
import { presentedSourceAtom } from "../../stores/presentation";
import { isRealTimeFile } from "../../stores/selectedSource";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { type UploadFile, uploadQueueAtom } from "../../stores/uploadQueueState";
import { streaming } from "../../streaming/streaming";

const LOOK_MS = 5_000;
const LONGEST_PAUSE_MS = 60_000;

/** The real-time film that viewers see. */
const fileOnAirAtom = atom((get) => {
  const source = get(presentedSourceAtom);
  const item = get(uploadQueueAtom).find(
    ({ uploadDeferred, localFilePath }) => uploadDeferred && isRealTimeFile(source, localFilePath),
  );
  return item?.file ?? null;
});

/** The file as the engine has opened it, and as it was written last. */
const exportsAtom = atom<{ opened: GrantedFile; written: GrantedFile } | null>(null);

export const hasNewerExportAtom = atom((get) => {
  const known = get(exportsAtom);
  return known !== null && !isSameGrantedFile(known.opened, known.written);
});

/** Looks whether the real-time film on air was exported again. Returns the function that ends this. */
export function watchExports(): () => void {
  let watch = new AbortController();
  const unfollow = followAtom(fileOnAirAtom, (file) => {
    watch.abort();
    watch = new AbortController();
    sharedStore.set(exportsAtom, null);
    if (file instanceof File) lookAt(file, watch.signal).catch(() => {});
  });
  return () => {
    unfollow();
    watch.abort();
  };
}

/** One look after the other: on a drive that doesn't answer they would use up what the desktop process reads files with. */
async function lookAt(file: UploadFile & File, signal: AbortSignal): Promise<void> {
  const files = desktopBridge()?.files;
  if (!files) return;
  const grant = async () => {
    const granted = await files.grantRead(file);
    if (!granted) throw new Error("The file can't be reached.");
    return granted;
  };
  // Its drive can be away for a moment. The desktop process logs each failure.
  const delayMs = (attempt: number) => backoffMs(attempt + 1, LOOK_MS, LONGEST_PAUSE_MS);
  let former = await retry(grant, { delayMs, signal });
  signal.throwIfAborted();
  sharedStore.set(exportsAtom, { opened: former, written: former });
  for (;;) {
    await delay(LOOK_MS, signal);
    const written: GrantedFile | null = await files.stat(former.path).catch(() => null);
    signal.throwIfAborted();
    if (!written) continue;
    // While it is being rendered, it grows.
    if (isSameGrantedFile(former, written))
      sharedStore.set(exportsAtom, (known) => known && { ...known, written });
    former = written;
  }
}

/** For a picked file of the film on air. Returns whether viewers see another export, so that a press on its row shows it. */
export function noteExport({ size, lastModified: mtimeMs = 0 }: UploadFile): boolean {
  sharedStore.set(
    exportsAtom,
    (known) => known && { ...known, written: { ...known.written, size, mtimeMs } },
  );
  return sharedStore.get(hasNewerExportAtom);
}

/** Viewers stay in their room, at their frame. */
export async function showNewerExport(): Promise<void> {
  const filePath = sharedStore.get(presentedSourceAtom)?.filePath;
  const opened = sharedStore.get(exportsAtom)?.written;
  const { success } = await streaming.selectSource({ type: "file", filePath, isNewExport: true });
  if (success && opened) sharedStore.set(exportsAtom, (known) => known && { ...known, opened });
}
