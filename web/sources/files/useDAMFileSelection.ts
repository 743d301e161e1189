import { useMemo } from "react";
import type { DamType, SourceType } from "../../stores/vocabulary";
import { deselectDamFile, type PickExtras, type PickedDamFile, selectDamFile } from "./damFileSelection";

interface DamFileSelectionOptions {
  damType: DamType;
  /** Told once a file is selected. */
  onSourceSelect?: (type: SourceType) => void;
}

/** Selects the files of one kind of storage. */
export function useDAMFileSelection({ damType, onSourceSelect }: DamFileSelectionOptions) {
  return useMemo(
    () => ({
      async handleFileSelect(file: PickedDamFile, extras?: PickExtras): Promise<void> {
        if (await selectDamFile(damType, file, extras)) onSourceSelect?.("dam");
      },
      /** The file is gone: it is no longer selected. */
      handleFileRemove: ({ id }: Pick<PickedDamFile, "id">) => deselectDamFile(damType, id),
    }),
    [damType, onSourceSelect],
  );
}
