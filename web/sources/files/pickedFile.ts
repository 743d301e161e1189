import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { removeMediaPackageItem } from "../../ingest/channel/queue/mediaPackageQueue";
import { getMediaPackageQueue, updateMediaPackageItem } from "../../ingest/channel/queue/mediaPackageState";
import { assetIdOf, isSameStorageKey, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { normalizeName } from "../../lib/fileNames";
import { desktopBridge } from "../../platform/desktopBridge";
import { isServerClockSynced, serverNow } from "../../playback/sync/serverClock";
import { isChannelModeAtom } from "../../policy/bufferState";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import { selectedBrowserFileAtom } from "../../stores/browserFileList";
import { isFileOnAirAtom, isPresentationUnderWayAtom, presentedSourceAtom } from "../../stores/presentation";
import { fileNameOf, isRealTimeFile, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { forgetReplaced, noteUploadedVersion, uploadedVersionOfAtom } from "../../stores/uploadedVersions";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { type FileAnswer, type ListedFile, whichFile } from "../../stores/uploadRules";
import { DamType } from "../../stores/vocabulary";
import { deselectSource, isFileWithKey } from "../../streaming/sources";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { toast } from "../../ui/toast";
import { noteExport } from "./newerExport";
import { replaceStoredFile, restoreRemoved, storedLocalFilesAtom } from "./storedLocalFiles";

/** An entry of a file list, and what to do when its file is picked again. */
export interface ListedEntry extends ListedFile {
  /** The same file, perhaps in another folder or on another drive by now. */
  adopt(picked: PickedFile): void;
  /**
   * Makes place for another file, which is then chosen if this one was. Resolves with false if it stays. `isConfirmed`: the
   * presenter has answered "Replace?".
   */
  replace(isConfirmed: boolean): unknown;
}

/** The entry of this name: one in the queue, else a stored file. */
export function findLocalFile(fileName: string, isForRealTime: boolean): ListedEntry | undefined {
  const name = normalizeName(fileName);
  const isDrmOn = sharedStore.get(drmActiveAtom);
  // What is stored can't carry this watermark, and isn't listed then.
  const isForensic = sharedStore.get(forensicActiveAtom);
  // Also from another page of the same person, such as a meeting's.
  const isOnAir = sharedStore.get(isFileOnAirAtom);

  const item = sharedStore
    .get(uploadQueueAtom)
    .find((one) => one.source === DamType.LOCAL && normalizeName(one.fileName) === name);
  if (item && (item.uploadDeferred || !isForensic)) {
    const {
      id,
      file,
      fileSize,
      localFilePath: path,
      useDrm,
      status,
      waitsFor,
      uploadDeferred = false,
    } = item;
    return {
      name,
      size: file?.size ?? fileSize,
      modifiedAt: file?.lastModified,
      path,
      isOnAir: uploadDeferred
        ? isRealTimeFile(sharedStore.get(presentedSourceAtom), name)
        : isOnAir(assetIdOf(item)),
      isUseless: status === "failed" || (isDrmOn && useDrm === false) || (uploadDeferred && !isForRealTime),
      // Most browsers only say that they can't read it any more. The desktop app tells a changed one from a drive that is away.
      isChanged: item.isChanged || (waitsFor === "file" && !path),
      // After a reload, nobody looks for its exports.
      isReopenable: uploadDeferred && !isDrmOn && file instanceof File,
      adopt(picked) {
        // The former one may be of a drive that was away.
        uploadQueue.updateItem(id, { file: picked.file, localFilePath: picked.path });
        if (picked.path) streamingStoreActions.setFilePath(fileName, picked.path);
        uploadQueue.press(id);
        restoreRemoved(assetIdOf(item));
        if (uploadDeferred) openAtNewPath(fileName, picked.path);
      },
      replace(isConfirmed) {
        // Not a cloud file of this name: while that is on air, the picked file would be selected, and go on air.
        deselectSource(
          (source) =>
            isRealTimeFile(source, name) || isSameStorageKey(source.damFile?.assetId, assetIdOf(item)),
        );
        // It may have got further while somebody was asked.
        const former = uploadQueue.getItemById(id) ?? item;
        if (former.status === "completed") {
          uploadQueue.removeFromQueue(id);
          replaceStoredFile({ s3Key: assetIdOf(former), name: fileName }, isConfirmed);
        } else void uploadQueue.discardUpload(former);
      },
    };
  }
  const stored = sharedStore.get(storedLocalFilesAtom).find((one) => normalizeName(one.name) === name);
  if (!stored || isForensic) return undefined;
  const version = sharedStore.get(uploadedVersionOfAtom)(stored.s3Key);
  return {
    name,
    size: stored.size,
    ...version,
    storedAt: isServerClockSynced() ? stored.uploadedAt + Date.now() - serverNow() : undefined,
    isOnAir: isOnAir(stored.s3Key),
    isUseless: isDrmOn && stored.drmProtected === false,
    adopt({ file, path }) {
      // Without a known date, this may be another version of the same size.
      if (version.modifiedAt) noteUploadedVersion(stored.s3Key, { modifiedAt: file.lastModified, path });
      forgetReplaced(stored.s3Key);
      restoreRemoved(stored.s3Key);
    },
    replace(isConfirmed) {
      deselectSource(isFileWithKey(stored.s3Key));
      replaceStoredFile(stored, isConfirmed);
    },
  };
}

/** The selected film could not be opened where it lay before. */
function openAtNewPath(fileName: string, filePath: string | undefined): void {
  const selected = sharedStore.get(selectedSourceAtom);
  if (!isRealTimeFile(selected, fileName) || selected?.filePath === filePath) return;
  // What is selected in the middle of a presentation goes on air.
  if (sharedStore.get(isPresentationUnderWayAtom)) return;
  void streaming.selectSource({ type: "file", filePath });
}

/** The entry of this name in the list that a new file would get into. */
export const findListedFile = (fileName: string, isForRealTime: boolean): ListedEntry | undefined =>
  sharedStore.get(isChannelModeAtom) ? findChannelFile(fileName) : findLocalFile(fileName, isForRealTime);

function findChannelFile(fileName: string): ListedEntry | undefined {
  const name = normalizeName(fileName);
  const item = getMediaPackageQueue().find(
    (one) => one.status !== "removing" && normalizeName(one.name) === name,
  );
  if (!item) return undefined;
  const { id, channelId = id, file, status, useDrm, isChanged, isUnreadable } = item;
  const isDrm = item.channelId ? isDrmMediaPackageAsset(channelId) : useDrm;
  return {
    name,
    size: file?.size,
    modifiedAt: file?.lastModified,
    path: file && localPathOf(file),
    isOnAir: sharedStore.get(isFileOnAirAtom)(channelId),
    isUseless: status === "error" || (sharedStore.get(drmActiveAtom) && !isDrm),
    isChanged: isChanged || isUnreadable,
    adopt: () => updateMediaPackageItem(id, { pressedAt: Date.now() }),
    async replace() {
      const isGone = (await removeMediaPackageItem(id)) !== undefined;
      if (!isGone) showFileNotAdded(item.name);
      return isGone;
    },
  };
}

export const showFileNotAdded = (name: string) =>
  toast.error(`Couldn't add "${name}"`, "Check your connection and try again.");

/** Only the desktop app knows it. */
export const localPathOf = (file: File) => desktopBridge()?.getPathForFile(file) || undefined;

export interface PickedFile {
  file: File;
  /** Known to the desktop app. */
  path?: string;
}

/**
 * Hands on the picked files that are to be added: at once those that are new or take the place of an entry, and after a
 * question those that may be other files of the same names.
 */
export async function sortPickedFiles(
  picked: readonly PickedFile[],
  find: (name: string) => ListedEntry | undefined,
  add: (files: PickedFile[]) => Promise<unknown>,
): Promise<void> {
  const nameOf = ({ file }: PickedFile) => normalizeName(file.name);
  const isFirst = (one: PickedFile) => picked.find((other) => nameOf(other) === nameOf(one)) === one;
  const answered = picked.filter(isFirst).map((one) => {
    const { name, size, lastModified: modifiedAt } = one.file;
    const entry = find(name);
    return { ...one, entry, answer: whichFile({ name, size, modifiedAt, path: one.path }, entry) };
  });
  const those = (...answers: FileAnswer[]) => answered.filter(({ answer }) => answers.includes(answer));
  const replace = async (ones: typeof answered, isConfirmed: boolean) => {
    const chosen =
      sharedStore.get(selectedBrowserFileAtom)?.name ?? fileNameOf(sharedStore.get(selectedSourceAtom));
    const isChosen = (one: PickedFile) => chosen !== null && nameOf(one) === normalizeName(chosen);
    const isReplaced = await Promise.all(ones.map(({ entry }) => entry?.replace(isConfirmed)));
    const replacing = ones.filter((_, index) => isReplaced[index] !== false);
    // The first of those that are added is chosen.
    replacing.sort((a, b) => Number(isChosen(b)) - Number(isChosen(a)));
    if (replacing.length > 0) await add(replacing);
  };
  for (const { entry, file, path } of those("known")) entry?.adopt({ file, path });
  // Whoever picks a folder again has not asked to show this one, nor looked at it.
  for (const { file } of those("newExport")) {
    if (!noteExport(file)) continue;
    toast.info(`${file.name} is on air.`, "To show a new export of it, press its row.", {
      group: "duplicate-file",
    });
  }
  for (const { file } of those("onAir")) {
    const title = `${file.name} is on air. Stop presenting to replace it.`;
    toast.info(title, "Or rename the new version, and add it again.", { group: "duplicate-file" });
  }
  await replace(those("new", "newer"), false);
  // Dropped from two folders: by now the first one is listed.
  const others = picked.filter((one) => !isFirst(one));
  const unclear = those("unclear");
  if (others.length === 0) return askToReplace(unclear, () => replace(unclear, true));
  // The others of its name are compared with what this answer leaves.
  const isAskedAgain = (one: PickedFile) => others.some((other) => nameOf(other) === nameOf(one));
  const first = unclear.filter(isAskedAgain);
  const goOn = () => sortPickedFiles([...unclear.filter((one) => !isAskedAgain(one)), ...others], find, add);
  if (first.length === 0) return goOn();
  askToReplace(first, () => replace(first, true).then(goOn), goOn);
}

function askToReplace(
  unclear: readonly PickedFile[],
  onConfirm: () => Promise<void>,
  goOn?: () => Promise<void>,
): void {
  if (unclear.length === 0) return;
  const names = unclear.map(({ file }) => file.name).join(", ");
  const isOne = unclear.length === 1;
  const body = isOne
    ? "To keep both, rename one of them."
    : `${names}. To keep both versions, rename one of each.`;
  dialogs.open(DialogKind.Confirm, {
    title: `Replace ${isOne ? names : `${unclear.length} files`}?`,
    body: goOn ? `${body} You have picked two of this name: the other one comes next.` : body,
    confirmLabel: "Replace",
    onConfirm,
    onCancel: () => void goOn?.(),
  });
}
