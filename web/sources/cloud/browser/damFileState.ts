import type { PreparedFilesMode } from "../../../api/damApi";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { providerIdOf, selectedSourceAtom } from "../../../stores/selectedSource";
import { atom } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { preparationModeAtom } from "../preparation/preparedFiles";

/** The files that are being prepared in the mode that counts now, with the progress in percent. */
export const preparingFilesAtom = atom((get): ReadonlyMap<string, number> => {
  const mode: PreparedFilesMode = get(preparationModeAtom);
  return new Map(
    get(uploadQueueAtom).flatMap((item) => {
      const isRunning = item.status === "uploading" || item.status === "processing";
      const isOfThisMode = Boolean(item.useMediaPackage) === (mode === "mediapackage");
      return isRunning && isOfThisMode ? [[item.id, item.progress]] : [];
    }),
  );
});

/** The provider's id of the selected file, also when a channel is presented in its place. */
export const selectedCloudFileAtom = atom((get) => {
  const file = get(selectedSourceAtom)?.damFile;
  if (!file) return null;
  return { id: providerIdOf(file), isLive: file.assetId === get(activeDamAssetIdAtom) };
});

export type DamFileState =
  { kind: "available" } | { kind: "preparing"; percent: number } | { kind: "prepared" } | { kind: "live" };
