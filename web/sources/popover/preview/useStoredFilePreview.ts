import { useMemo } from "react";
import { isDrmAssetRecord } from "../../../analytics/drmAssets";
import { damApi } from "../../../api/damApi";
import { assetIdOf, isSameStorageKey } from "../../../ingest/upload/queue/uploadQueue";
import { retryPress } from "../../../lib/retry";
import { drmActiveAtom } from "../../../policy/securityState";
import { NO_PROTECTED_PREVIEW_TEXT } from "../../../policy/securityTexts";
import { type SelectedDamFile, selectedSourceAtom } from "../../../stores/selectedSource";
import { atom, useAtomValue } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { isEncrypted } from "../../../streaming/protectionBlock";
import { isSelectionBufferingAtom } from "../../presenting/selectedUpload";
import { previewOfFile } from "./filePreview";
import { emptyVideo, type PopoverPreview } from "./popoverPreview";

/** The panel says over it that the file is being buffered. */
const BUFFERING: PopoverPreview = { text: "" };
const PROTECTED: PopoverPreview = { text: NO_PROTECTED_PREVIEW_TEXT, isProtected: true };

/** An upload of this page still has its file. */
const pickedFileAtom = atom((get) => {
  const assetId = get(selectedSourceAtom)?.damFile?.assetId;
  const item = get(uploadQueueAtom).find((one) => isSameStorageKey(assetId, assetIdOf(one)));
  return item?.file instanceof File ? item.file : undefined;
});

const isUnencryptedAtom = atom((get) => isEncrypted(get, get(selectedSourceAtom)?.damFile) === false);

/** A file that viewers would load from storage. */
export function useStoredFilePreview(): PopoverPreview | null {
  const selected = useAtomValue(selectedSourceAtom)?.damFile;
  const isDrmOn = useAtomValue(drmActiveAtom);
  const file = useAtomValue(pickedFileAtom);
  const isBuffering = useAtomValue(isSelectionBufferingAtom);
  const isUnencrypted = useAtomValue(isUnencryptedAtom);
  return useMemo(() => {
    if (!selected) return null;
    const drmOn = isDrmOn && !isUnencrypted;
    if (isDrmAssetRecord({ ...selected, drmOn })) return PROTECTED;
    if (file) return previewOfFile(file);
    return isBuffering ? BUFFERING : previewOfStoredFile(selected);
  }, [selected, isDrmOn, isUnencrypted, file, isBuffering]);
}

const previewOfStoredFile = ({ damType, assetId }: SelectedDamFile): PopoverPreview => ({
  isFile: true,
  hasSound: true,
  attach(video, fail) {
    const lifetime = new AbortController();
    const asked = retryPress(() => damApi.getPreviewUrl(damType, assetId), lifetime.signal);
    Promise.all([asked, import("./playStoredFile")])
      .then(([stream, { playStoredFile }]) => playStoredFile(video, stream, lifetime.signal))
      .catch((error: unknown) => {
        console.warn("[PresentPreview] The file has no preview:", error);
        if (!lifetime.signal.aborted) fail();
      });
    return () => {
      lifetime.abort();
      emptyVideo(video);
    };
  },
});
