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
  const { place, items: data, phase, next, isLoadingMore } = useAtomValue(navigation.listing);

  useEffect(() => {
    void navigation.start();
    return () => navigation.close();
  }, [navigation]);

  const isInFolder = place.currentLevel === DamNavLevel.CHILDREN;
  return {
    data,
    /** Only folders and videos of what a folder holds. */
    visibleData: isInFolder ? data.filter((item) => !isFile(item) || isVideoFileName(item.name)) : data,
    isInFolder,
    loading: phase === "loading" || phase === "idle",
    hasFailed: phase === "failed",
    paginationLoading: isLoadingMore,
    hasMore: next !== null,
    currentLevel: place.currentLevel,
    breadcrumbs: place.breadcrumbs,
    selectedAccountId: place.selectedAccountId,
    navigateToItem(item: DamBrowseItem, onNavigate?: () => void): void {
      onNavigate?.();
      void navigation.navigateToItem(item);
    },
    navigateToBreadcrumb: (index: number) => void navigation.navigateToBreadcrumb(index),
    navigateToParent: () => void navigation.navigateToParent(),
    loadMore: () => void navigation.loadMore(),
    loadAllPages: () => navigation.loadAllPages(),
    reload: () => void navigation.reload(),
  };
}
