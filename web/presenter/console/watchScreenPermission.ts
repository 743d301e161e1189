import { atom, followAtom } from "../../stores/sharedStore";
import { isScreenCapturedAtom } from "../../streaming/store/liveState";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { showScreenPermissionDialog } from "../picker/screenPermission";

const captureAtom = atom((get) => {
  const { hasPermission, checking } = get(screenAccessStateAtom).screen;
  return { hasPermission, checking, isCaptured: get(isScreenCapturedAtom) };
});

/**
 * Ends the presentation of a window when the system withdraws the permission, and explains it once. Returns the function
 * that ends the watch.
 */
export function watchScreenPermission(): () => void {
  let isArmed = false;
  return followAtom(captureAtom, ({ hasPermission, checking, isCaptured }) => {
    if (checking) return;
    if (hasPermission) isArmed = true;
    const isPermissionRevokedWhileLive = !hasPermission && isArmed && isCaptured;
    if (!isPermissionRevokedWhileLive) return;
    isArmed = false;
    streaming.stopStreaming().catch((error: unknown) => {
      isArmed = true;
      console.error("[DesktopContent] Failed to stop streaming after the permission was lost:", error);
    });
    showScreenPermissionDialog();
  });
}
