import { useEffect, useRef, useState } from "react";
import { useDrmMode } from "../../policy/useProtection";
import { isPresentingAtom } from "../../stores/activityState";
import { browserFileList } from "../../stores/browserFileList";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { streaming } from "../../streaming/streaming";

/** When DRM is switched on, withdraws what cannot carry it. A running presentation keeps its source until it ends. */
export function useDrmModeGuard(): void {
  const { isDrmEnabled, isProtectionSynced } = useDrmMode();
  const isPresenting = useAtomValue(isPresentingAtom);
  const [isCleanupPending, setCleanupPending] = useState(false);
  /** Null until the workspace's settings are known: their first value is no change. */
  const wasEnabled = useRef<boolean | null>(null);

  useEffect(() => {
    const former = wasEnabled.current;
    wasEnabled.current = isProtectionSynced ? isDrmEnabled : null;
    if (isProtectionSynced && former !== null && former !== isDrmEnabled) setCleanupPending(isDrmEnabled);
  }, [isDrmEnabled, isProtectionSynced]);

  useEffect(() => {
    if (!isCleanupPending || isPresenting) return;
    setCleanupPending(false);
    if (sharedStore.get(selectedSourceAtom)?.type === "file") void streaming.clearSelection();
    browserFileList.select(null);
  }, [isCleanupPending, isPresenting]);
}
