import { useEffect, useRef } from "react";
import { shownSourceAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { showScreenPermissionDialog } from "../picker/screenPermission";

/** Ends the presentation of a window when the system withdraws the permission, and explains it once. */
export function usePermissionWatch(): void {
  const { hasPermission, checking } = useAtomValue(screenAccessStateAtom).screen;
  const isActive = useAtomValue(isNativePublishActiveAtom);
  const sourceType = useAtomValue(shownSourceAtom)?.type;
  const isArmed = useRef(false);

  useEffect(() => {
    if (checking) return;
    if (hasPermission) {
      isArmed.current = true;
      return;
    }
    const isCapture = sourceType === "window" || sourceType === "screen";
    if (!isArmed.current || !isActive || !isCapture) return;
    isArmed.current = false;
    streaming.stopStreaming().catch((error: unknown) => {
      isArmed.current = true;
      console.error("[DesktopContent] Failed to stop streaming after the permission was lost:", error);
    });
    showScreenPermissionDialog();
  }, [hasPermission, checking, isActive, sourceType]);
}
