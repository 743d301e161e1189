import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { removeMediaPackageItem } from "../../ingest/channel/queue/mediaPackageQueue";
import { getMediaPackageQueue, updateMediaPackageItem } from "../../ingest/channel/queue/mediaPackageState";
import { findUploadOf, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { isSameName, isSameStorageKey } from "../../lib/fileNames";
import { isReadable } from "../../media/container/sourceFile";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { isServerClockSynced, serverNow } from "../../playback/sync/serverClock";
import { FileBufferMode } from "../../policy/bufferModes";
import { isChannelModeAtom, isDeliveryKnownAtom, nextFileBufferModeAtom } from "../../policy/bufferState";
import { shouldStreamViaWebRTC } from "../../policy/fileOption";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import { isJanusPublishingAtom, streamingStatusAtom } from "../../stores/activityState";
import { selectedBrowserFileAtom } from "../../stores/browserFileList";
import type { LocalFileRecord } from "../../stores/localFiles";
import {
  isFileOnAirAtom,
  isNothingEndingAtom,
  isPresentationUnderWayAtom,
  presentedSourceAtom,
} from "../../stores/presentation";
import { fileNameOf, isRealTimeFile, selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore, untilTrue } from "../../stores/sharedStore";
import { noteUploadedVersion, uploadedVersionOfAtom } from "../../stores/uploadedVersions";
import {
  factsOfUpload,
  type MediaPackageItem,
  mediaPackageQueueAtom,
  type UploadFile,
  type UploadQueueItem,
  uploadQueueAtom,
} from "../../stores/uploadQueueState";
import {
  type FileFacts,
  isFormerCut,
  isSameContent,
  type ListedCut,
  placeOfPicked,
} from "../../stores/uploadRules";
import { DamType } from "../../stores/vocabulary";
import { deselectSource, isEngineOnFile } from "../../streaming/sources";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { selectDamFile } from "./damFileSelection";
import { noteExport } from "./newerExport";
import { storedFileItem } from "./storedFileItem";
import { isRemovedAtom, restoreRemoved, storedLocalFilesAtom } from "./storedLocalFiles";

export interface PickedFile {
  file: UploadFile;
  /** Known to the desktop app. */
  path?: string;
}

/** A row of a file list, and what picking does to it. */
export interface ListedEntry extends ListedCut {
  /** That of its row. */
  id: string;
  file?: UploadFile;
  /** The same cut is picked again, perhaps from another folder or drive. */
  adopt(picked: PickedFile): void;
  /** A second pick changes nothing, unless its file was moved. */
  needsNothing?: boolean;
  /** A part of it is at the service, which its removal deletes. */
  isBegun?: boolean;
  /** The next start takes it. */
  select?(): unknown;
  /** Takes the row away. What is stored stays. */
  drop?(): unknown;
}

const isRemoved = (id: string) => sharedStore.get(isRemovedAtom)(id);

/** The files of this computer that are stored, uploaded, or played by the desktop app. */
export function listLocalFiles(): ListedEntry[] {
  // What is stored can't carry this watermark, and isn't listed then.
  const isForensic = sharedStore.get(forensicActiveAtom);
  const stored = isForensic ? [] : sharedStore.get(storedLocalFilesAtom);
  const isStored = (item: UploadQueueItem) => stored.some(({ s3Key }) => isSameStorageKey(s3Key, item.id));
  const queued = sharedStore
    .get(uploadQueueAtom)
    .filter(({ source, uploadDeferred }) => source === DamType.LOCAL && (uploadDeferred || !isForensic))
    .filter((item) => !isStored(item));
  return [...queued.map(entryOfQueued), ...stored.map(entryOfStored)];
}

function entryOfQueued(item: UploadQueueItem): ListedEntry {
  const { id, fileName: name, file, localFilePath: path, status, uploadDeferred: isRealTime } = item;
  const isOnAir = isRealTime
    ? isRealTimeFile(sharedStore.get(presentedSourceAtom), path)
    : sharedStore.get(isFileOnAirAtom)(item.id);
  return {
    ...factsOfUpload(item),
    ...{ id, file, isOnAir },
    isRealTime,
    isStored: status === "completed",
    // What is on air has a notice of its own.
    needsNothing: !(isRealTime && isOnAir) && !item.waitsFor && !isRemoved(id),
    isBegun: item.progress > 0,
    isUseless: status === "failed" || (sharedStore.get(drmActiveAtom) && item.useDrm === false),
    adopt(picked) {
      if (isRealTime && isOnAir) return tellOfExport(picked.file);
      // The former one may be of a drive that was away.
      uploadQueue.updateItem(id, { file: picked.file, localFilePath: picked.path });
      uploadQueue.press(id);
      restoreRemoved(item.id);
    },
    select() {
      if (!isRealTime) {
        uploadQueue.press(id);
        return selectStored(DamType.LOCAL, { ...item, name, drmProtected: item.useDrm });
      }
      const { video } = sharedStore.get(streamingStatusAtom).source ?? {};
      // Opened anew, it would begin from its start.
      const isOpen = isRealTimeFile(sharedStore.get(selectedSourceAtom), path) && isEngineOnFile(video, path);
      if (isOpen) return streaming.noteChoice();
      if (!path) return;
      mixpanelService.track(MixpanelEvent.DesktopApplyFileSource, { fileName: name });
      return streaming.selectSource({ type: "file", filePath: path });
    },
    drop() {
      const current = uploadQueue.getItemById(id);
      if (!current || current.status === "completed") return;
      deselectSource((source) =>
        isRealTime ? isRealTimeFile(source, path) : isSameStorageKey(source.damFile?.assetId, item.id),
      );
      void uploadQueue.discardUpload(current);
    },
  };
}

function entryOfStored(stored: LocalFileRecord): ListedEntry {
  const { s3Key: id, name, size, uploadedAt } = stored;
  const version = sharedStore.get(uploadedVersionOfAtom)(id);
  const upload = findUploadOf(sharedStore.get(uploadQueueAtom), id);
  return {
    ...{ id, name, size, ...version, file: upload?.file },
    storedAt: isServerClockSynced() ? uploadedAt + Date.now() - serverNow() : undefined,
    isOnAir: sharedStore.get(isFileOnAirAtom)(id),
    isStored: true,
    needsNothing: !isRemoved(id),
    isUseless: sharedStore.get(drmActiveAtom) && stored.drmProtected === false,
    adopt({ file, path }) {
      // What let the desktop app look for newer exports has ended with its restart.
      if (file instanceof File)
        getDesktopBridge()
          ?.files.grantRead(file)
          .catch(() => {});
      // Without a known date, this may be another cut of the same size.
      if (version.modifiedAt) noteUploadedVersion(id, { modifiedAt: file.lastModified, path });
      if (upload) uploadQueue.updateItem(upload.id, { file });
      restoreRemoved(id);
    },
    select() {
      const film = storedFileItem(sharedStore.get, stored);
      return selectStored(DamType.LOCAL, { ...film, fileSize: size ?? undefined }, film);
    },
    drop: () => upload && uploadQueue.removeFromQueue(upload.id),
  };
}

/** The films that are buffered without caching. */
const listChannelFiles = (): ListedEntry[] =>
  getMediaPackageQueue()
    .filter(({ status }) => status !== "removing")
    .map(entryOfChannel);

function entryOfChannel(item: MediaPackageItem): ListedEntry {
  const { id, channelId = id, name, file, modifiedAt, path, status, useDrm } = item;
  const isDrm = item.channelId ? isDrmMediaPackageAsset(channelId) : useDrm;
  const isStored = status === "ready";
  const origin = { sourceDamType: DamType.LOCAL, sourceAssetId: item.fileId };
  return {
    ...{ id: channelId, name, file, size: file?.size, modifiedAt, path, isStored },
    isOnAir: sharedStore.get(isFileOnAirAtom)(channelId),
    isUnreadable: item.isChanged || item.isUnreadable,
    needsNothing: true,
    isBegun: status === "ingesting",
    isUseless: status === "error" || (sharedStore.get(drmActiveAtom) && !isDrm),
    // The former one can't be read any more if it was moved.
    adopt: ({ file: picked, path: pickedPath }) =>
      updateMediaPackageItem(id, {
        ...(picked instanceof File && { file: picked, path: pickedPath }),
        pressedAt: Date.now(),
      }),
    select() {
      if (item.channelId) return selectStored(DamType.MEDIAPACKAGE, { ...item, id: channelId }, origin);
      // Until it has a channel, a start must not show what was selected before.
      streaming.releaseOthers("buffered");
      deselectSource(() => true);
      void selectOnceClaimed(id);
    },
    // One without protection can be presented once DRM is off.
    drop: () => isStored || removeMediaPackageItem(id),
  };
}

async function selectOnceClaimed(id: string): Promise<void> {
  const isLatest = streaming.noteChoice();
  const itemAtom = atom((get) => get(mediaPackageQueueAtom).find((item) => item.id === id));
  await untilTrue(atom((get) => get(itemAtom)?.status !== "claiming"));
  const item = sharedStore.get(itemAtom);
  if (item?.channelId && isLatest() && isIdle()) await entryOfChannel(item).select?.();
}

/** Whether new files may not be stored. That also holds once it is chosen during a presentation that stores its films. */
export function isForChannel(): boolean {
  const isNext = sharedStore.get(nextFileBufferModeAtom) === FileBufferMode.MEDIAPACKAGE;
  return sharedStore.get(isChannelModeAtom) || (isNext && !sharedStore.get(isJanusPublishingAtom));
}

/** The list that a new file gets into. */
export const listFiles = (): ListedEntry[] => (isForChannel() ? listChannelFiles() : listLocalFiles());

/** Whoever picks a folder again has not asked to show this film on air anew, nor looked at it. */
function tellOfExport(file: UploadFile): void {
  if (sharedStore.get(drmActiveAtom) || !noteExport(file)) return;
  toast.info(`${file.name} is on air.`, "To show a new export of it, press its row.", {
    group: "duplicate-file",
  });
}

/** Its removal is advised only where that loses nothing: neither what is uploaded, nor what viewers see. */
export function tellOfDuplicate(name: string, listed?: ListedEntry): void {
  const isCostly = listed?.isStored || listed?.isBegun || listed?.isOnAir;
  const advice = isCostly ? "" : " Remove the existing entry to re-add it.";
  toast.info(`"${name}" is already in your file list.${advice}`, { group: "duplicate-file" });
}

/** Only the desktop app knows it. */
export const localPathOf = (file: File) => getDesktopBridge()?.getPathForFile(file) || undefined;

export const factsOf = ({ file, path }: PickedFile): FileFacts => ({
  name: file.name,
  size: file.size,
  modifiedAt: file.lastModified,
  path,
});

/** What the next start takes, if that is a film of this computer. */
function findSelected(): (FileFacts & Partial<PickedFile>) | undefined {
  const played = sharedStore.get(selectedBrowserFileAtom);
  if (played) return { ...factsOf({ file: played }), file: played };
  const source = sharedStore.get(selectedSourceAtom);
  const listed = [...listLocalFiles(), ...listChannelFiles()].find(({ id, path, isRealTime }) =>
    isRealTime ? isRealTimeFile(source, path) : isSameStorageKey(source?.damFile?.assetId, id),
  );
  // After a reload the engine still holds a real-time film, which no list has any more.
  if (listed || source?.type !== "file") return listed;
  return { name: fileNameOf(source) ?? "", path: source.filePath };
}

/**
 * The selected film or its next cut, if that has overwritten it: a namesake that lies elsewhere can be another client's
 * film.
 */
async function findSelectedAmong(picked: readonly PickedFile[]): Promise<PickedFile | undefined> {
  const selected = findSelected();
  if (!selected) return undefined;
  const { path, file } = selected;
  const isUnreadable = !path && file !== undefined && !(await isReadable(file));
  const isOverwrittenBy = (one: PickedFile) => (path ? one.path === path : isUnreadable);
  return (
    picked
      .filter((one) => isFormerCut(selected, factsOf(one)))
      // It can also be the same cut, which is stored again with DRM.
      .filter((one) => isOverwrittenBy(one) || isSameContent(factsOf(one), selected))
      .sort((a, b) => (b.file.lastModified ?? 0) - (a.file.lastModified ?? 0))[0]
  );
}

export const isIdle = () => !sharedStore.get(isPresentationUnderWayAtom);

/** In a meeting, a capture or a file that the browser plays can wait beside it. */
export function selectStored(...file: Parameters<typeof selectDamFile>): Promise<boolean> {
  streaming.releaseOthers("buffered");
  return selectDamFile(...file);
}

/** A browser can't read a file any more that was exported again. The desktop app tells that by its path. */
async function withReadability(entry: ListedEntry): Promise<ListedEntry> {
  const { file, path, isStored, isUnreadable } = entry;
  if (!file || path || isStored || isUnreadable) return entry;
  return { ...entry, isUnreadable: !(await isReadable(file)) };
}

/**
 * Picked files that are listed already take their rows, and the others are handed on. While nothing is live, the next start
 * takes `next`, which is the selected film or its next cut; or else `first`, unless something else waits for it.
 * `onDuplicate` hears of each that changes nothing.
 */
export async function placePickedFiles(
  picked: readonly PickedFile[],
  list: () => readonly ListedEntry[],
  add: (files: PickedFile[], next?: PickedFile) => unknown,
  first?: PickedFile,
  onDuplicate?: (name: string, listed: ListedEntry) => void,
): Promise<void> {
  // Files can be dropped before that.
  await untilTrue(isDeliveryKnownAtom);
  const next = await findSelectedAmong(picked);
  if (next) streaming.openNextStart();
  const addedAt = Date.now();
  const isNamesake = ({ name }: FileFacts) => picked.some(({ file }) => isSameName(file.name, name));
  const listed = await Promise.all(list().filter(isNamesake).map(withReadability));
  const added: PickedFile[] = [];
  const gone = new Set<ListedEntry>();
  for (const one of picked) {
    const facts = factsOf(one);
    const isRealTime = isForRealTime(one.path !== undefined);
    const place = placeOfPicked({ ...facts, isRealTime }, listed);
    if (place.row) {
      const { id, needsNothing, isUnreadable, isStored, path } = place.row;
      const isMoved = id !== "" && !isStored && path !== one.path;
      if (needsNothing && !isUnreadable && !isMoved) onDuplicate?.(facts.name, place.row);
      place.row.adopt(one);
      continue;
    }
    for (const entry of place.gone) gone.add(entry);
    added.push(one);
    // The same cut can lie in two folders, and is added once.
    listed.push({ ...facts, id: "", isOnAir: false, needsNothing: isForChannel(), adopt() {} });
  }
  if (added.length > 0) {
    await Promise.all([...gone].map((entry) => entry.drop?.()));
    await add(added, next);
  }
  const rowOf = (one: PickedFile) => placeOfPicked({ ...factsOf(one), isRealTime: true }, list()).row;
  const isShown = (one: PickedFile) => rowOf(one)?.isOnAir === true;
  // Whoever adds a folder again picks the film on air, too.
  const others = picked.filter((one) => !isShown(one));
  if (others.length > 0) streaming.noteAddition(() => others.some(isShown));
  await untilTrue(isNothingEndingAtom);
  const chosen = next ?? first;
  if (chosen && isIdle() && streaming.isNextStartOpen(addedAt)) await rowOf(chosen)?.select?.();
}

export const isForRealTime = (hasLocalPath: boolean): boolean =>
  shouldStreamViaWebRTC({
    bufferMode: sharedStore.get(nextFileBufferModeAtom),
    hasLocalPath,
    // Nothing in real time can carry DRM. A film for the next presentation is then stored beside the live picture.
    isWebRTCStreaming: sharedStore.get(isJanusPublishingAtom) && !sharedStore.get(drmActiveAtom),
  });
