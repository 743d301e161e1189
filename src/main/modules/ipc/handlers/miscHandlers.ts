import { app, ipcMain } from "electron";
import { bridgeEvents, bridgeNotices, bridgeRequests } from "../../../../shared/bridgeRoutes";
import type { UpdateInfo } from "../../../../shared/desktopUpdates";
import { createLogger } from "../../core/logging";
import { sendToMainWindow } from "../../core/sendToMainWindow";
import { loadNativeAddon, loadNativeAddonV2 } from "../../native/addonLoader";
import { LocalPreview } from "../../streaming/localPreview";
import { OlderStreaming } from "../../streaming/olderStreaming";
import { versionTracker } from "../../updates/versionManager";

const log = createLogger("MiscHandlers");

/** Lets the page mark the check as manual before the result arrives. */
const SIMULATED_CHECK_MS = 300;

async function handleCheckForUpdates(): Promise<UpdateInfo | null> {
  sendToMainWindow(bridgeEvents.manualUpdateCheckStarted);
  if (!app.isPackaged) {
    log.info("The app is not packaged, simulating an up-to-date result");
    setTimeout(() => sendToMainWindow(bridgeEvents.updateNotAvailable, {}), SIMULATED_CHECK_MS);
    return null;
  }
  try {
    const { checkForUpdates } = await import("../../updates/autoUpdateHandlers");
    return await checkForUpdates();
  } catch (error) {
    log.error("Check for updates failed:", error);
    throw error;
  }
}

export function registerMiscHandlers(): void {
  const preview = new LocalPreview(loadNativeAddonV2);
  ipcMain.handle(bridgeRequests.localOffer, (_event, sdp: string, clientId?: string) =>
    preview.handleOffer(sdp, clientId),
  );
  ipcMain.handle(
    bridgeRequests.localIceCandidate,
    (_event, candidate: string, mid: string, lineIndex: number, id?: string) =>
      preview.handleIceCandidate(candidate, mid, lineIndex, id),
  );
  ipcMain.handle(bridgeRequests.localDisconnect, (_event, id?: string) => preview.disconnect(id));

  const streaming = new OlderStreaming(loadNativeAddon);
  ipcMain.handle(bridgeRequests.legacyStartStreaming, (_event, config: unknown) => streaming.start(config));
  ipcMain.handle(bridgeRequests.legacyStopStreaming, () => streaming.stop());
  ipcMain.handle(bridgeRequests.legacyStreamingStatus, () => streaming.status());
  ipcMain.on(bridgeNotices.setAudioEnabled, (_event, enabled: boolean) => streaming.setAudioEnabled(enabled));

  ipcMain.handle(bridgeRequests.checkForUpdates, handleCheckForUpdates);
  ipcMain.handle(bridgeRequests.getVersionInfo, () => versionTracker().getVersionInfo());
  log.info("Miscellaneous handlers registered");
}
