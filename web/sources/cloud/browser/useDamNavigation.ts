import { useEffect, useState } from "react";
import type { DamBrowseItem } from "../../../api/damApi";
import { isVideoFileName } from "../../../lib/fileNames";
import { useAtomValue } from "../../../stores/sharedStore";
import { DamItemType, type StorageProvider } from "../../../stores/vocabulary";
import { navigationOf } from "./DamNavigation";
import { DamNavLevel } from "./damPlace";

export const isFile = ({ type }: DamBrowseItem) => type === DamItemType.FILE;

/** Where a provider's browser is, and the ways on from there. It opens where the presenter left it. */
export function useDamNavigation(damType: StorageProvider) {
  const [navigation] = useState(() => navigationOf(damType));
  const { place, items, ...listing } = useAtomValue(navigation.listing);

  useEffect(() => {
    void navigation.start();
    return () => navigation.close();
  }, [navigation]);

  const isInFolder = place.currentLevel === DamNavLevel.CHILDREN;
  return {
    ...{ navigation, place, isInFolder, ...listing },
    /** Only folders and videos of what a folder holds. */
    visibleData: isInFolder ? items.filter((item) => !isFile(item) || isVideoFileName(item.name)) : items,
  };
}
