import { compareSemver } from "../../../src/shared/compareSemver";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { RollbackProgress, UpdateInfo } from "../../../src/shared/desktopUpdates";
import { formatBytes } from "../../lib/formatters";
import { desktopBusyReasonAtom, lossAtom } from "../../stores/loss";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { askAboutLoss } from "../../ui/askAboutLoss";
import { isDesktopBusy, isGateCheckInFlight, updateDeferralAtom } from "../gate/gateChecks";
import { isUpdateGateActive, updateGateActiveAtom } from "../gate/updateGateState";

/** Which of the three dialogs is wanted. */
export interface UpdateState {
  showRollbackDialog: boolean;
  showUpdateNotification: boolean;
  showLatestVersionNotification: boolean;
  /** The download runs in the background. The dialog comes back when it is done, after a failure with the next offer. */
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

const updateStateAtom = atom(UPDATE_STATE_DEFAULTS);

export const getUpdateState = (): UpdateState => sharedStore.get(updateStateAtom);

function setUpdateState(patch: Partial<UpdateState>): void {
  sharedStore.set(updateStateAtom, (state) => ({ ...state, ...patch }));
}

/** Outlives the dialog, which can be closed while the rollback runs. */
type Rollback = { phase: "idle"; error?: string } | { phase: "running"; progress: RollbackProgress };

export const rollbackAtom = atom<Rollback>({ phase: "idle" });

/** The desktop process announces a rollback's download like any update's, which must open no other dialog. */
export const isRollingBack = (): boolean => sharedStore.get(rollbackAtom).phase === "running";

export const showRollbackDialog = (): void => setUpdateState({ showRollbackDialog: true });
const hideRollbackDialog = (): void => setUpdateState({ showRollbackDialog: false });

const showLatestVersionNotification = (): void =>
  setUpdateState({ showLatestVersionNotification: true, isManualCheck: false });
const hideLatestVersionNotification = (): void => setUpdateState({ showLatestVersionNotification: false });

const setManualCheck = (isManualCheck: boolean): void => setUpdateState({ isManualCheck });

export function hideUpdateNotification(isBackgroundDownload = false): void {
  setUpdateState({ showUpdateNotification: false, isBackgroundDownload });
}

let isDialogWaiting = false;

/** A dialog must not cover Stop, nor Start after an outage: it waits for the end of a presentation or an upload. */
function openUpdateDialogWhenFree(): void {
  isDialogWaiting = isDesktopBusy();
  if (!isDialogWaiting) setUpdateState({ showUpdateNotification: true });
}

/** At once for who has asked for a check. */
function showUpdateNotification(updateInfo: UpdateInfo): void {
  const { isManualCheck } = getUpdateState();
  setUpdateState({ updateInfo, isManualCheck: false });
  if (isManualCheck) setUpdateState({ showUpdateNotification: true });
  else openUpdateDialogWhenFree();
}

/** Brings back the dialog of a download that was sent to the background. */
function handleUpdateDownloaded(): void {
  if (!getUpdateState().isBackgroundDownload) return;
  setUpdateState({ isBackgroundDownload: false });
  openUpdateDialogWhenFree();
}

/** The dialogs' state, and what opens and closes them. */
export function useUpdateState() {
  const state = useAtomValue(updateStateAtom);
  return {
    state: { ...state, downloadSize: pickUpdateDownloadSize(state.updateInfo?.files) },
    showRollbackDialog,
    hideRollbackDialog,
    showUpdateNotification,
    hideUpdateNotification,
    showLatestVersionNotification,
    hideLatestVersionNotification,
    setManualCheck,
    handleUpdateDownloaded,
  };
}

/**
 * What is asked about before the app restarts: also an upload whose drive is away, which no update waits for. Null while
 * the gate would cover the question.
 */
export const restartLossAtom = atom((get) =>
  get(updateGateActiveAtom) && get(desktopBusyReasonAtom) === null ? null : get(lossAtom),
);

export const confirmRestart = (title: string, confirmLabel: string): Promise<boolean> =>
  askAboutLoss(sharedStore.get(restartLossAtom), title, confirmLabel);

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
  bridge.onShowRollbackDialog(showRollbackDialog);
  bridge.onManualUpdateCheckStarted(() => {
    // The desktop process announces the gate's checks as manual too.
    if (!isGateCheckInFlight()) setManualCheck(true);
  });
  bridge.onShowUpdateNotification((updateInfo) => {
    const isWanted = getUpdateState().isManualCheck || (!isGateCheckInFlight() && !isLeft(updateInfo));
    if (isWanted && !isUpdateGateActive() && !isRollingBack()) showUpdateNotification(updateInfo);
    else setManualCheck(false);
  });
  sharedStore.sub(updateDeferralAtom, () => {
    if (isDialogWaiting) openUpdateDialogWhenFree();
  });
  bridge.onUpdateNotAvailable(() => {
    if (getUpdateState().isManualCheck) showLatestVersionNotification();
  });
  bridge.onUpdateDownloaded(() => {
    if (!isRollingBack()) handleUpdateDownloaded();
  });
  // Otherwise the next automatic check would pass for the result of a manual one that failed.
  bridge.onUpdateError(() => setManualCheck(false));
}
