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

interface ScreenPermissionFacts {
  sourceType: SourceType;
  /** Asks the system. An older desktop app can't. */
  checkPermission: (() => Promise<boolean>) | undefined;
  /** Up to five seconds old. */
  polledHasPermission: boolean;
}

/** Whether this kind of source may be captured now. */
export async function ensureScreenPermission(facts: ScreenPermissionFacts): Promise<boolean> {
  const { sourceType, checkPermission, polledHasPermission } = facts;
  if (!isCaptureSourceType(sourceType)) return true;
  if (!checkPermission) return polledHasPermission;
  try {
    return (await checkPermission()) === true;
  } catch (error) {
    console.error("[StreamFooter] Screen permission check failed, blocking:", error);
    return false;
  }
}

export const mayCaptureNow = (sourceType: SourceType): Promise<boolean> =>
  ensureScreenPermission({
    sourceType,
    checkPermission: getDesktopBridge()?.screen?.checkPermission,
    polledHasPermission: sharedStore.get(screenAccessStateAtom).screen.hasPermission,
  });

/** Before anything is picked: the system asks the presenter by itself the first time. */
export async function askForScreenPermission(onDenied: () => void): Promise<boolean> {
  if (await mayCaptureNow("window")) return true;
  let isDenied = false;
  try {
    const answer = await getDesktopBridge()?.screen?.requestPermission();
    isDenied = answer?.granted !== true && answer?.status === "denied";
  } catch {
    isDenied = true;
  }
  if (isDenied) onDenied();
  else mixpanelService.track(MixpanelEvent.DesktopRequestScreenSharePermission);
  return false;
}
