import { useMemo } from "react";
import { isDrmAssetRecord } from "../../../analytics/drmAssets";
import { damApi } from "../../../api/damApi";
import { retryPress } from "../../../lib/retry";
import { drmActiveAtom } from "../../../policy/securityState";
import { NO_PROTECTED_PREVIEW_TEXT } from "../../../policy/securityTexts";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { type SelectedDamFile, selectedSourceAtom } from "../../../stores/selectedSource";
import { atom, useAtomValue } from "../../../stores/sharedStore";
import { isEncrypted } from "../../../streaming/protectionBlock";
import { isSelectionBufferingAtom } from "../../presenting/selectedUpload";
import { previewOfFile } from "./filePreview";
import { emptyVideo, type PopoverPreview } from "./popoverPreview";
import { pickedFileOf, storedPositions } from "./storedPositions";

/** The panel says over it that the file is being buffered. */
const BUFFERING: PopoverPreview = { text: "" };
const PROTECTED: PopoverPreview = { text: NO_PROTECTED_PREVIEW_TEXT, isProtected: true };

const pickedFileAtom = atom((get) => pickedFileOf(get, get(selectedSourceAtom)?.damFile?.assetId));
/** While viewers see the film, its preview doesn't say where the next start begins. */
const isSelectionLiveAtom = atom((get) => {
  const assetId = get(activeDamAssetIdAtom);
  return assetId !== null && assetId === get(selectedSourceAtom)?.damFile?.assetId;
});

const isUnencryptedAtom = atom((get) => isEncrypted(get, get(selectedSourceAtom)?.damFile) === false);

/** A file that viewers would load from storage. */
export function useStoredFilePreview(): PopoverPreview | null {
  const selected = useAtomValue(selectedSourceAtom)?.damFile;
  const isDrmOn = useAtomValue(drmActiveAtom);
  const file = useAtomValue(pickedFileAtom);
  const isBuffering = useAtomValue(isSelectionBufferingAtom);
  const isUnencrypted = useAtomValue(isUnencryptedAtom);
  const isLive = useAtomValue(isSelectionLiveAtom);
  return useMemo(() => {
    if (!selected) return null;
    const drmOn = isDrmOn && !isUnencrypted;
    if (isDrmAssetRecord({ ...selected, drmOn })) return PROTECTED;
    if (file) return previewOfFile(file, isLive);
    return isBuffering ? BUFFERING : previewOfStoredFile(selected, isLive);
  }, [selected, isDrmOn, isUnencrypted, file, isBuffering, isLive]);
}

const previewOfStoredFile = (film: SelectedDamFile, isLive: boolean): PopoverPreview => ({
  isFile: true,
  hasSound: true,
  attach(video, fail) {
    const lifetime = new AbortController();
    const asked = retryPress(() => damApi.getPreviewUrl(film.damType, film.assetId), lifetime.signal);
    Promise.all([asked, import("./playStoredFile")])
      .then(([stream, { playStoredFile }]) =>
        playStoredFile(video, { ...stream, position: storedPositions.get(film) }, lifetime.signal),
      )
      .catch((error: unknown) => {
        console.warn("[PresentPreview] The file has no preview:", error);
        if (!lifetime.signal.aborted) fail();
      });
    return () => {
      // Before the player empties the element.
      if (video.readyState > 0 && !isLive) storedPositions.set(film, video.currentTime);
      lifetime.abort();
      emptyVideo(video);
    };
  },
});
