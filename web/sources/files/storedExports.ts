import type { DesktopApi, GrantedFile } from "../../../src/shared/desktopApi";
import { isSameGrantedFile } from "../../ingest/upload/resume/resumeRecord";
import { delay } from "../../lib/delay";
import { isSameName } from "../../lib/fileNames";
import { isReadable } from "../../media/container/sourceFile";
import { desktopBridge } from "../../platform/desktopBridge";
import { localFileListAtom } from "../../stores/browserFileList";
import { atom, sharedStore } from "../../stores/sharedStore";
import { uploadedVersionOfAtom } from "../../stores/uploadedVersions";
import { type UploadQueueItem, uploadQueueAtom, uploadsAtom } from "../../stores/uploadQueueState";
import { storedLocalFilesAtom } from "./storedLocalFiles";

const LOOK_MS = 5_000;
/** The browser and the desktop process can differ in how exactly they tell a date. */
const DATE_TOLERANCE_MS = 1_000;

/** What lies now where stored films were read from, by path. */
const onDiskAtom = atom<ReadonlyMap<string, GrantedFile>>(new Map());

const storedPathsAtom = atom((get) => {
  const versionOf = get(uploadedVersionOfAtom);
  return new Set(get(storedLocalFilesAtom).flatMap(({ s3Key }) => versionOf(s3Key).path ?? []));
});

/** What was exported over a stored film's file since its latest cut that is listed. */
export const newerExportOfAtom = atom((get) => {
  const onDisk = get(onDiskAtom);
  const versionOf = get(uploadedVersionOfAtom);
  const cuts = [
    ...get(storedLocalFilesAtom).map(({ s3Key }) => versionOf(s3Key)),
    ...get(uploadQueueAtom).map(({ localFilePath: path, file }) => ({
      path,
      modifiedAt: file?.lastModified,
    })),
  ];
  return (s3Key: string): GrantedFile | undefined => {
    const { path, modifiedAt } = versionOf(s3Key);
    const found = onDisk.get(path ?? "");
    const latest = Math.max(...cuts.map((cut) => (cut.path === path ? (cut.modifiedAt ?? 0) : 0)));
    return found && modifiedAt === latest && found.mtimeMs > latest + DATE_TOLERANCE_MS ? found : undefined;
  };
});

/** Uploads of a browser whose picked files can't be read any more. */
const lostFilesAtom = atom<readonly string[]>([]);

/** Whether an uploaded film was exported again, or moved, and not picked since. A browser can't tell which. */
export const isFileLostAtom = atom((get) => {
  const lost = get(lostFilesAtom);
  const played = get(localFileListAtom).files.map(({ name: fileName, addedAt }) => ({ fileName, addedAt }));
  const picked = [...get(uploadsAtom), ...played];
  return ({ id, fileName, addedAt }: UploadQueueItem): boolean =>
    lost.includes(id) && !picked.some((one) => one.addedAt > addedAt && isSameName(one.fileName, fileName));
});

/** Looks whether the files of stored films were exported again. Returns the function that ends this. */
export function watchStoredExports(): () => void {
  const ending = new AbortController();
  followLooks(ending.signal).catch(() => {});
  return () => ending.abort();
}

async function followLooks(signal: AbortSignal): Promise<void> {
  const files = desktopBridge()?.files;
  const former = new Map<string, GrantedFile>();
  for (;;) {
    await delay(LOOK_MS, signal);
    await (files ? lookOnDisk(files, former, signal) : lookAtPicked(signal));
  }
}

/** A drive that doesn't answer holds up the next look, and nothing else. */
async function lookOnDisk(files: DesktopApi["files"], former: Map<string, GrantedFile>, signal: AbortSignal) {
  for (const path of sharedStore.get(storedPathsAtom)) {
    const found = await files.stat(path).catch(() => null);
    signal.throwIfAborted();
    if (!found) continue;
    // While it is being rendered, it grows.
    const isWhole = isSameGrantedFile(found, former.get(path) ?? null);
    former.set(path, found);
    if (isWhole && !isSameGrantedFile(found, sharedStore.get(onDiskAtom).get(path) ?? null))
      sharedStore.set(onDiskAtom, (known) => new Map(known).set(path, found));
  }
}

async function lookAtPicked(signal: AbortSignal): Promise<void> {
  const lost: string[] = [];
  for (const { id, file, status } of sharedStore.get(uploadsAtom))
    if (status === "completed" && file && !(await isReadable(file))) lost.push(id);
  signal.throwIfAborted();
  if (String(lost) !== String(sharedStore.get(lostFilesAtom))) sharedStore.set(lostFilesAtom, lost);
}
