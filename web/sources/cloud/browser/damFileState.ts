import type { DamBrowseItem, PreparedFilesMode } from "../../../api/damApi";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { providerIdOf, selectedSourceAtom } from "../../../stores/selectedSource";
import { atom, useAtomValue } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { preparationModeAtom } from "../preparation/preparedFiles";

/** The files that are being prepared in the mode that counts now, with the progress in percent. */
const preparingFilesAtom = atom((get): ReadonlyMap<string, number> => {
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
const selectedCloudFileAtom = atom((get) => {
  const file = get(selectedSourceAtom)?.damFile;
  if (!file) return null;
  return { id: providerIdOf(file), isLive: file.assetId === get(activeDamAssetIdAtom) };
});

export type DamFileState =
  { kind: "available" } | { kind: "preparing"; percent: number } | { kind: "prepared" } | { kind: "live" };

const AVAILABLE: DamFileState = { kind: "available" };
const PREPARED: DamFileState = { kind: "prepared" };
const LIVE: DamFileState = { kind: "live" };

export interface DamFileFacts {
  /** Whether the file, as it is now, is ready to present. */
  isPrepared: (file: DamBrowseItem) => boolean;
  /** Whether viewers see it, also from another page of this presenter. */
  isOnAir: (file: DamBrowseItem) => boolean;
}

/** Returns what each file's row shows. */
export function useDamFileRowState({ isPrepared, isOnAir }: DamFileFacts) {
  const preparing = useAtomValue(preparingFilesAtom);
  const selected = useAtomValue(selectedCloudFileAtom);

  function stateOf(file: DamBrowseItem): DamFileState {
    // A newer version can have the id of the one that viewers see.
    if (isPrepared(file))
      return isOnAir(file) || (selected?.isLive && selected.id === file.id) ? LIVE : PREPARED;
    const percent = preparing.get(file.id);
    return percent === undefined ? AVAILABLE : { kind: "preparing", percent };
  }
  return (file: DamBrowseItem) => ({ state: stateOf(file), isSelected: selected?.id === file.id });
}
