import { compareSemver } from "../../../src/shared/compareSemver";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { UpdateInfo } from "../../../src/shared/desktopUpdates";
import { formatBytes } from "../../lib/formatters";
import { atom, sharedStore } from "../../stores/sharedStore";
import { isDesktopBusy, isGateCheckInFlight, updateDeferralAtom } from "../gate/gateChecks";
import { isUpdateGateActive } from "../gate/updateGateState";

/** Why the app can't restart now. */
export const BUSY_TEXT = "Stop presenting and let your uploads finish first: the app will restart.";

/** Which of the three dialogs is wanted. */
export interface UpdateState {
  showRollbackDialog: boolean;
  showUpdateNotification: boolean;
  showLatestVersionNotification: boolean;
  /** The user sent the running download to the background; the dialog comes back when it ends. */
  isBackgroundDownload: boolean;
  updateInfo: UpdateInfo | null;
  isManualCheck: boolean;
  currentVersion: string;
  /** The newest version that the user has gone back from. */
  rolledBackFrom: string | null;
}

const UPDATE_STATE_DEFAULTS: UpdateState = {
  showRollbackDialog: false,
  showUpdateNotification: false,
  showLatestVersionNotification: false,
  isBackgroundDownload: false,
  updateInfo: null,
  isManualCheck: false,
  currentVersion: "",
  rolledBackFrom: null,
};

export const updateStateAtom = atom(UPDATE_STATE_DEFAULTS);

export const getUpdateState = (): UpdateState => sharedStore.get(updateStateAtom);

export function setUpdateState(patch: Partial<UpdateState>): void {
  sharedStore.set(updateStateAtom, (state) => ({ ...state, ...patch }));
}

export function hideUpdateNotification(isBackgroundDownload = false): void {
  setUpdateState({ showUpdateNotification: false, isBackgroundDownload });
}

let isDialogWaiting = false;

/** A dialog must not cover Stop, nor Start after an outage: it waits for the end of a presentation or an upload. */
function openUpdateDialogWhenFree(): void {
  isDialogWaiting = isDesktopBusy();
  if (!isDialogWaiting) setUpdateState({ showUpdateNotification: true });
}

/** The size of the file that the updater downloads; a macOS manifest also lists the disk image. */
export function pickUpdateDownloadSize(files: UpdateInfo["files"] = []): string {
  const zip = files.find(({ url }) => url.endsWith(".zip") && !url.includes("-mac.zip"));
  const [smallest] = files
    .filter(({ url }) => !url.endsWith(".dmg"))
    .sort((a, b) => (a.size ?? 0) - (b.size ?? 0));
  return formatBytes((zip ?? smallest ?? files[0])?.size);
}

function isLeft({ version }: UpdateInfo): boolean {
  const { rolledBackFrom } = getUpdateState();
  return Boolean(rolledBackFrom && version && compareSemver(version, rolledBackFrom) <= 0);
}

/** Opens the dialogs as the desktop process asks. Call once per page: these subscriptions can't be removed. */
export function followUpdateNotices(bridge: DesktopApi): void {
  bridge.getVersionInfo().then(
    ({ current, rolledBackFrom = null }) => setUpdateState({ currentVersion: current, rolledBackFrom }),
    (error: unknown) => console.error("Failed to get version info:", error),
  );
  bridge.onShowRollbackDialog(() => setUpdateState({ showRollbackDialog: true }));
  bridge.onManualUpdateCheckStarted(() => {
    // The desktop process announces the gate's checks as manual too.
    if (!isGateCheckInFlight()) setUpdateState({ isManualCheck: true });
  });
  bridge.onShowUpdateNotification((updateInfo) => {
    const { isManualCheck } = getUpdateState();
    setUpdateState({ isManualCheck: false });
    if (isUpdateGateActive()) return;
    if (isManualCheck) {
      setUpdateState({ showUpdateNotification: true, updateInfo });
    } else if (!isGateCheckInFlight() && !isLeft(updateInfo)) {
      setUpdateState({ updateInfo });
      openUpdateDialogWhenFree();
    }
  });
  sharedStore.sub(updateDeferralAtom, () => {
    if (isDialogWaiting) openUpdateDialogWhenFree();
  });
  bridge.onUpdateNotAvailable(() => {
    if (getUpdateState().isManualCheck)
      setUpdateState({ showLatestVersionNotification: true, isManualCheck: false });
  });
  const endBackgroundDownload = () => {
    if (!getUpdateState().isBackgroundDownload) return;
    setUpdateState({ isBackgroundDownload: false });
    openUpdateDialogWhenFree();
  };
  bridge.onUpdateDownloaded(endBackgroundDownload);
  bridge.onUpdateError(() => {
    // Otherwise the next automatic check would pass for the result of a manual one that failed.
    setUpdateState({ isManualCheck: false });
    endBackgroundDownload();
  });
}
