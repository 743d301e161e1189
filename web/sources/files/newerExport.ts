import type { DesktopApi, GrantedFile } from "../../../src/shared/desktopApi";
import { updateMediaPackageItem } from "../../ingest/channel/queue/mediaPackageState";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { isSameGrantedFile } from "../../ingest/upload/resume/resumeRecord";
import { backoffMs } from "../../lib/backoff";
import { delay } from "../../lib/delay";
import { retry } from "../../lib/retry";
import { isReadable } from "../../media/container/sourceFile";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { presentedSourceAtom } from "../../stores/presentation";
import { isRealTimeFile } from "../../stores/selectedSource";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { type UploadedVersion, uploadedVersionOfAtom } from "../../stores/uploadedVersions";
import {
  completedUploadsAtom,
  mediaPackageQueueAtom,
  type UploadFile,
  uploadQueueAtom,
} from "../../stores/uploadQueueState";
import { streaming } from "../../streaming/streaming";
import { storedLocalFilesAtom } from "./storedLocalFiles";

const LOOK_MS = 5_000;
const LONGEST_PAUSE_MS = 60_000;
/** The browser and the desktop process can differ in how exactly they tell a date. */
const DATE_TOLERANCE_MS = 1_000;

/** What lies now at the paths of stored films, and of the real-time film on air. Null if the page can't look there. */
const onDiskAtom = atom<ReadonlyMap<string, GrantedFile | null>>(new Map());
const noteOnDisk = (path: string, found: GrantedFile | null) =>
  sharedStore.set(onDiskAtom, (known) => new Map(known).set(path, found));

/** The real-time film that viewers see. */
const fileOnAirAtom = atom((get) => {
  const source = get(presentedSourceAtom);
  const item = get(uploadQueueAtom).find(
    ({ uploadDeferred, localFilePath }) => uploadDeferred && isRealTimeFile(source, localFilePath),
  );
  return item?.file ?? null;
});
/** It, as the engine has opened it. */
const openedAtom = atom<GrantedFile | null>(null);

const watchedPathsAtom = atom((get) => {
  const versionOf = get(uploadedVersionOfAtom);
  const stored = get(storedLocalFilesAtom).map(({ s3Key }) => versionOf(s3Key).path);
  return new Set([get(openedAtom)?.path, ...stored].filter((path) => path !== undefined));
});

/** Whether the real-time film on air was exported again. */
export const hasNewerExportAtom = atom((get) => {
  const opened = get(openedAtom);
  return opened !== null && !isSameGrantedFile(opened, get(onDiskAtom).get(opened.path) ?? null);
});

/** What was exported over a stored film's file since its latest cut that is listed. Null if the page can't look there. */
export const newerExportOfAtom = atom((get) => {
  const onDisk = get(onDiskAtom);
  const versionOf = get(uploadedVersionOfAtom);
  const stored = get(storedLocalFilesAtom).map(({ s3Key }) => versionOf(s3Key));
  const queued = get(uploadQueueAtom).map((item) => ({
    path: item.localFilePath,
    modifiedAt: item.file?.lastModified,
  }));
  return (s3Key: string): GrantedFile | null | undefined => {
    const { path, modifiedAt } = versionOf(s3Key);
    const latestOf = (cuts: readonly Partial<UploadedVersion>[]) =>
      Math.max(...cuts.map((cut) => (cut.path === path ? (cut.modifiedAt ?? 0) : 0)));
    const found = onDisk.get(path ?? "");
    if (!found) return found;
    // The row of an upload can't offer it: that fails when its file is overwritten.
    const isLatestStored = modifiedAt === latestOf(stored);
    const isNewer = found.mtimeMs > latestOf([...stored, ...queued]) + DATE_TOLERANCE_MS;
    return isLatestStored && isNewer ? found : undefined;
  };
});

/** Looks whether listed films were exported again. Returns the function that ends this. */
export function watchExports(): () => void {
  const ending = new AbortController();
  followLooks(ending.signal).catch(() => {});
  let opening = new AbortController();
  const unfollow = followAtom(fileOnAirAtom, (file) => {
    opening.abort();
    opening = new AbortController();
    sharedStore.set(openedAtom, null);
    if (file) noteOpened(file, opening.signal).catch(() => {});
  });
  return () => {
    unfollow();
    opening.abort();
    ending.abort();
  };
}

async function noteOpened(file: UploadFile, signal: AbortSignal): Promise<void> {
  const files = getDesktopBridge()?.files;
  if (!files) return;
  const { filePath = "" } = sharedStore.get(presentedSourceAtom) ?? {};
  const look = async () => {
    // What the page has read by its path needs no other grant.
    const found = await (file instanceof File ? files.grantRead(file) : files.stat(filePath));
    if (!found) throw new Error("The file can't be reached.");
    return found;
  };
  // Its drive can be away for a moment. The desktop process logs each failure.
  const delayMs = (attempt: number) => backoffMs(attempt + 1, LOOK_MS, LONGEST_PAUSE_MS);
  const opened = await retry(look, { delayMs, signal });
  signal.throwIfAborted();
  noteOnDisk(opened.path, opened);
  sharedStore.set(openedAtom, opened);
}

async function followLooks(signal: AbortSignal): Promise<void> {
  const files = getDesktopBridge()?.files;
  const former = new Map<string, GrantedFile>();
  for (;;) {
    await delay(LOOK_MS, signal);
    await lookAtPicked(signal);
    if (files) await lookOnDisk(files, former, signal);
  }
}

/** One look after the other: on a drive that doesn't answer they would use up what the desktop process reads files with. */
async function lookOnDisk(files: DesktopApi["files"], former: Map<string, GrantedFile>, signal: AbortSignal) {
  for (const path of sharedStore.get(watchedPathsAtom)) {
    const found = await files.stat(path).catch(() => null);
    signal.throwIfAborted();
    const known = sharedStore.get(onDiskAtom).get(path);
    if (!found) {
      // Its drive can be away for a moment.
      if (known === undefined) noteOnDisk(path, null);
      continue;
    }
    // While it is being rendered, it grows.
    const isWhole = isSameGrantedFile(found, former.get(path) ?? null);
    former.set(path, found);
    if (isWhole && !isSameGrantedFile(found, known ?? null)) noteOnDisk(path, found);
  }
}

/** All that a browser can tell of a stored film's file, and the desktop app of one in a channel. */
async function lookAtPicked(signal: AbortSignal): Promise<void> {
  const uploads = getDesktopBridge() ? [] : sharedStore.get(completedUploadsAtom);
  const channels = sharedStore.get(mediaPackageQueueAtom).filter(({ status }) => status === "ready");
  for (const { id, file, isUnreadable = false } of [...uploads, ...channels]) {
    if (!file || (await isReadable(file)) !== isUnreadable) continue;
    signal.throwIfAborted();
    uploadQueue.updateItem(id, { isUnreadable: !isUnreadable });
    updateMediaPackageItem(id, { isUnreadable: !isUnreadable });
  }
}

/** For a picked file of the film on air. Returns whether viewers see another export, so that a press on its row shows it. */
export function noteExport({ size, lastModified: mtimeMs = 0 }: UploadFile): boolean {
  const opened = sharedStore.get(openedAtom);
  if (opened) noteOnDisk(opened.path, { ...opened, size, mtimeMs });
  return sharedStore.get(hasNewerExportAtom);
}

/** Viewers stay in their room, at their frame. */
export async function showNewerExport(): Promise<void> {
  const filePath = sharedStore.get(presentedSourceAtom)?.filePath;
  const opened = sharedStore.get(onDiskAtom).get(filePath ?? "");
  const { success } = await streaming.selectSource({ type: "file", filePath, isNewExport: true });
  if (success && opened) sharedStore.set(openedAtom, opened);
}
