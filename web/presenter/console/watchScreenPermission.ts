import { shownSourceAtom } from "../../stores/presentation";
import { atom, followAtom } from "../../stores/sharedStore";
import { isCaptureSourceType, type SourceType } from "../../stores/vocabulary";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { showScreenPermissionDialog } from "../picker/screenPermission";

const captureAtom = atom((get) => {
  const { hasPermission, checking } = get(screenAccessStateAtom).screen;
  const isActive = get(isNativePublishActiveAtom);
  return { hasPermission, checking, isActive, sourceType: get(shownSourceAtom)?.type };
});

interface CaptureFacts {
  hasPermission: boolean;
  /** The engine presents. */
  isActive: boolean;
  sourceType: SourceType | undefined;
  /** The permission was there before. */
  armed: boolean;
}

const isPermissionRevokedWhileLive = ({ hasPermission, isActive, sourceType, armed }: CaptureFacts) =>
  !hasPermission && isActive && armed && isCaptureSourceType(sourceType);

/**
 * Ends the presentation of a window when the system withdraws the permission, and explains it once. Returns the function
 * that ends the watch.
 */
export function watchScreenPermission(): () => void {
  let armed = false;
  return followAtom(captureAtom, ({ checking, ...capture }) => {
    if (checking) return;
    if (capture.hasPermission) armed = true;
    if (!isPermissionRevokedWhileLive({ ...capture, armed })) return;
    armed = false;
    streaming.stopStreaming().catch((error: unknown) => {
      armed = true;
      console.error("[DesktopContent] Failed to stop streaming after the permission was lost:", error);
    });
    showScreenPermissionDialog();
  });
}
