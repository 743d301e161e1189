import { useEffect, useRef, useState } from "react";
import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { onDeliveryChange } from "../../policy/changeDelivery";
import { useDrmMode } from "../../policy/useProtection";
import { isPresentingAtom, pipelineStatesAtom } from "../../stores/presentation";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { streaming } from "../../streaming/streaming";
import { removeUnprotectedChannelWork } from "../channels/channelFiles";

async function releaseBrowserCapture(): Promise<void> {
  try {
    await streaming.release("browser");
  } catch (error) {
    console.warn("[drm-guard] failed to stop WebRTC file preview:", error);
  }
}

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
    if (!isProtectionSynced || former === null || former === isDrmEnabled) return;
    setCleanupPending(isDrmEnabled);
  }, [isDrmEnabled, isProtectionSynced]);
  // Only by the presenter's own choice: an administrator's must not end what others are buffering.
  useEffect(
    () =>
      onDeliveryChange(({ isDrmNew }) => {
        if (isDrmNew) removeUnprotectedChannelWork();
      }),
    [],
  );

  useEffect(() => {
    if (!isCleanupPending || isPresenting) return;
    setCleanupPending(false);
    void streaming.withdraw(({ type, damFile }) => {
      const isPlainChannel =
        damFile?.damType === DamType.MEDIAPACKAGE && !isDrmMediaPackageAsset(damFile.assetId);
      return type === "file" || isPlainChannel;
    });
    // A capture that waits can't carry it either, and would keep the delivery mode of new files as it was.
    if (sharedStore.get(pipelineStatesAtom).has("browser")) void releaseBrowserCapture();
  }, [isCleanupPending, isPresenting]);
}
