import type { GrantedFile } from "../../../src/shared/desktopApi";
import { isSameGrantedFile } from "../../ingest/upload/resume/resumeRecord";
import { delay } from "../../lib/delay";
import { normalizeName } from "../../lib/fileNames";
import { desktopBridge } from "../../platform/desktopBridge";
import { presentedSourceAtom } from "../../stores/presentation";
import { fileNameOf } from "../../stores/selectedSource";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { type UploadFile, uploadQueueAtom } from "../../stores/uploadQueueState";
import { streaming } from "../../streaming/streaming";

const LOOK_MS = 5_000;

/** The real-time film that viewers see. */
const fileOnAirAtom = atom((get) => {
  const source = get(presentedSourceAtom);
  const name = source?.type === "file" ? fileNameOf(source) : null;
  if (!name) return null;
  const isOnAir = (fileName: string) => normalizeName(fileName) === normalizeName(name);
  return get(uploadQueueAtom).find((one) => one.uploadDeferred && isOnAir(one.fileName))?.file ?? null;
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
  let former = await files?.grantRead(file);
  signal.throwIfAborted();
  if (!files || !former) return;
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

/** Viewers stay in their room, at their frame. */
export async function showNewerExport(): Promise<void> {
  const filePath = sharedStore.get(presentedSourceAtom)?.filePath;
  const opened = sharedStore.get(exportsAtom)?.written;
  const { success } = await streaming.selectSource({ type: "file", filePath, isNewExport: true });
  if (success && opened) sharedStore.set(exportsAtom, (known) => known && { ...known, opened });
}
