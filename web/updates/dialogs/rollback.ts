import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { RollbackProgress } from "../../../src/shared/desktopUpdates";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { errorMessage } from "../../lib/errorMessage";
import { sharedStore } from "../../stores/sharedStore";
import { confirmRestart, isRollingBack, rollbackAtom, showRollbackDialog } from "./updateState";

const show = (progress: RollbackProgress) => sharedStore.set(rollbackAtom, { phase: "running", progress });
const fail = (error: string) => sharedStore.set(rollbackAtom, { phase: "idle", error });

/** Call once per page: these subscriptions can't be removed. */
export function followRollback(bridge: DesktopApi): void {
  bridge.onRollbackProgress((progress) => {
    show(progress);
    if (progress.stage === "installing" && progress.progress >= 100) {
      mixpanelService.track(MixpanelEvent.DesktopRollbackToPreviousVersionInstallCompleted);
    }
  });
  // The install follows the reply, so its failure arrives only as a notice.
  bridge.onUpdateError((error) => {
    const rollback = sharedStore.get(rollbackAtom);
    if (rollback.phase === "running" && rollback.progress.stage === "installing") fail(error);
  });
}

/**
 * The app restarts as soon as the earlier version is there, in front of viewers, too: until then nothing may be
 * started. Returns whether a rollback runs, and shows its dialog again, which may have been closed.
 */
export function showRunningRollback(): boolean {
  const isRunning = isRollingBack();
  if (isRunning) showRollbackDialog();
  return isRunning;
}

export async function rollBack(bridge: DesktopApi, targetVersion: string): Promise<void> {
  if (!(await confirmRestart("Rollback version?", "Rollback"))) return;
  mixpanelService.track(MixpanelEvent.DesktopRollbackToPreviousVersionDownloadStarted, { targetVersion });
  show({ stage: "downloading", progress: 0, message: `Downloading version ${targetVersion}...` });
  try {
    const { success, message } = await bridge.downloadSpecificVersion(targetVersion);
    if (!success) throw new Error(message || "Failed to download version");
    mixpanelService.track(MixpanelEvent.DesktopRollbackToPreviousVersionDownloadCompleted, { targetVersion });
    mixpanelService.track(MixpanelEvent.DesktopRollbackToPreviousVersionInstallStarted, { targetVersion });
    show({ stage: "installing", progress: 90, message: "Installing update, app will restart..." });
  } catch (error) {
    fail(errorMessage(error) || "Rollback failed");
  }
}
