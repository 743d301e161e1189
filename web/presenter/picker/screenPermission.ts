import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { sharedStore } from "../../stores/sharedStore";
import { isCaptureSourceType, type SourceType } from "../../stores/vocabulary";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";
import { DialogKind, dialogs } from "../../ui/dialogs";

export function showScreenPermissionDialog(): void {
  dialogs.open(DialogKind.ScreenPermission, true);
  mixpanelService.track(MixpanelEvent.DesktopRequestScreenSharePermission);
}

/** Whether this kind of source may be captured now. The polled response is up to five seconds old. */
export async function ensureScreenPermission(sourceType: SourceType): Promise<boolean> {
  if (!isCaptureSourceType(sourceType)) return true;
  const check = getDesktopBridge()?.screen?.checkPermission;
  if (!check) return sharedStore.get(screenAccessStateAtom).screen.hasPermission;
  try {
    return (await check()) === true;
  } catch (error) {
    console.error("[StreamFooter] Screen permission check failed, blocking:", error);
    return false;
  }
}

/** Before anything is picked: the system asks the presenter by itself the first time. */
export async function askForScreenPermission(): Promise<boolean> {
  if (await ensureScreenPermission("window")) return true;
  let isDenied = false;
  try {
    const answer = await getDesktopBridge()?.screen?.requestPermission();
    isDenied = answer?.granted !== true && answer?.status === "denied";
  } catch {
    isDenied = true;
  }
  if (isDenied) showScreenPermissionDialog();
  else mixpanelService.track(MixpanelEvent.DesktopRequestScreenSharePermission);
  return false;
}
