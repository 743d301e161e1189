import { sharedStore } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { deselectSource, isFileWithKey, offerSource } from "../../streaming/sources";
import { toast } from "../../ui/toast";
import { damSourceOf } from "./damFileSelection";
import { storedFileItem } from "./storedFileItem";
import { nextOfSelectedAtom, selectedLocalAssetIdAtom } from "./storedLocalFiles";

/** Selects the next version of a former one that is still selected. */
export function selectNextVersion(): void {
  const next = sharedStore.get(nextOfSelectedAtom);
  const selected = sharedStore.get(selectedLocalAssetIdAtom);
  if (!next || !selected) return;
  const { expiresAt, ...item } = storedFileItem(sharedStore.get, next);
  deselectSource(isFileWithKey(selected));
  offerSource(damSourceOf(DamType.LOCAL, { ...item, fileSize: next.size ?? undefined }, { expiresAt }));
  toast.info(`The new version of ${next.name} is ready, and selected.`);
}
