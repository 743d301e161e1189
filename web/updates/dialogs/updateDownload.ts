import type { DesktopApi } from "../../../src/shared/desktopApi";
import { isCancellation } from "../../../src/shared/desktopUpdates";
import { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";
import { errorMessage } from "../../lib/errorMessage";
import { atom, sharedStore } from "../../stores/sharedStore";
import { confirmRestart, getUpdateState, hideUpdateNotification, isRollingBack } from "./updateState";

/** The update dialog's download and install. It outlives the dialog, which can be closed meanwhile. */
export interface UpdateDownload {
  phase: "idle" | "starting" | "downloading" | "installing";
  percent: number;
  downloadedVersion: string | null;
  error: string | null;
  /** The entry of the failure log that "Report error" sends. */
  errorId: string | null;
}

const IDLE: UpdateDownload = {
  phase: "idle",
  percent: 0,
  downloadedVersion: null,
  error: null,
  errorId: null,
};

export const updateDownloadAtom = atom(IDLE);

const getDownload = () => sharedStore.get(updateDownloadAtom);
const setDownload = (patch: Partial<UpdateDownload>) =>
  sharedStore.set(updateDownloadAtom, (download) => ({ ...download, ...patch }));
const offeredVersion = () => getUpdateState().updateInfo?.version ?? "unknown";

function track(event: MixpanelEvent, properties?: EventProperties): void {
  mixpanelService.track(event, { version: offeredVersion(), ...properties });
}

/** Call once per page: these subscriptions can't be removed. */
export function followUpdateDownloads(bridge: DesktopApi): void {
  bridge.onUpdateDownloadProgress(({ percent = 0 }) => {
    if (!isRollingBack()) setDownload({ phase: "downloading", percent, downloadedVersion: null });
  });
  bridge.onUpdateDownloaded(({ version = null }) => {
    if (isRollingBack()) return;
    const { phase, downloadedVersion } = getDownload();
    // One download is announced several times, also while it is being installed.
    if (version !== downloadedVersion) track(MixpanelEvent.DesktopAutoUpdateDownloadCompleted);
    if (phase !== "installing") setDownload({ phase: "idle", downloadedVersion: version });
  });
  bridge.onUpdateError((error) => {
    // It can also be a check's or a rollback's.
    if (getDownload().phase !== "idle") setDownload({ phase: "idle", error });
    track(MixpanelEvent.DesktopAutoUpdateFailure, { errorMessage: error });
  });
  bridge.onUpdateErrorLogged((errorId) => setDownload({ errorId }));
  bridge.onUpdateStallDetected(({ version, reason, secondsSinceStart, lastProgress }) =>
    track(MixpanelEvent.DesktopAutoUpdateStallDetected, {
      version,
      reason,
      secondsSinceStart,
      lastPercent: lastProgress?.percent ?? 0,
      lastTransferredBytes: lastProgress?.transferred ?? 0,
    }),
  );
}

export async function downloadUpdate(bridge: DesktopApi): Promise<void> {
  setDownload({ ...IDLE, phase: "starting" });
  track(MixpanelEvent.DesktopAutoUpdateDownloadStarted);
  try {
    const { success, message } = await bridge.downloadUpdate(offeredVersion());
    if (!success) throw new Error(message || "Failed to download update");
  } catch (error) {
    console.error("Failed to download update:", error);
    // A stall ends as a cancellation, and its own text has arrived already.
    if (isCancellation(errorMessage(error))) setDownload({ phase: "idle" });
    else setDownload({ phase: "idle", error: "Failed to download update. Please try again." });
  }
}

export async function cancelDownload(bridge: DesktopApi): Promise<void> {
  try {
    await bridge.cancelUpdateDownload();
    setDownload(IDLE);
    track(MixpanelEvent.DesktopAutoUpdateDownloadCancelled);
    hideUpdateNotification();
  } catch (error) {
    console.error("Failed to cancel download:", error);
  }
}

export async function retryDownload(bridge: DesktopApi): Promise<void> {
  setDownload({ ...IDLE, phase: "starting" });
  try {
    await bridge.clearUpdateCacheAndRetry();
  } catch (error) {
    console.error("Failed to retry update:", error);
    setDownload({ phase: "idle", error: "Failed to retry update. Please try again later." });
    return;
  }
  track(MixpanelEvent.DesktopAutoUpdateRetry);
  await downloadUpdate(bridge);
}

export async function installUpdate(bridge: DesktopApi): Promise<void> {
  if (!(await confirmRestart("Install update?", "Install & restart"))) return;
  setDownload({ phase: "installing", error: null });
  track(MixpanelEvent.DesktopAutoUpdateInstallStarted);
  try {
    await bridge.installUpdate();
    track(MixpanelEvent.DesktopAutoUpdateInstallCompleted);
  } catch (error) {
    console.error("Failed to install update:", error);
    // Were the download kept, the dialog would say "Ready to install" again, and nothing of the failure.
    setDownload({
      phase: "idle",
      downloadedVersion: null,
      error: "Failed to install update. Please try again.",
    });
  }
}

export async function reportError(bridge: DesktopApi): Promise<void> {
  const { errorId } = getDownload();
  if (!errorId) {
    console.warn("No error ID available for reporting");
    return;
  }
  try {
    const { success, message } = await bridge.reportUpdateError(errorId);
    track(MixpanelEvent.DesktopAutoUpdateFailure, { errorId });
    if (!success) console.error("Failed to report error:", message);
    window.alert(
      success
        ? "Error report sent successfully. Thank you for helping us improve!"
        : `Failed to report error: ${message || "Unknown error"}`,
    );
  } catch (error) {
    console.error("Error reporting failed:", error);
    window.alert("Failed to send error report. Please try again later.");
  }
}
