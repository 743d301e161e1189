import { app } from "electron";
import { bridgeEvents } from "../../../../shared/bridgeRoutes";
import type { UpdateInfo } from "../../../../shared/desktopUpdates";
import { createLogger } from "../../core/logging";
import { sendToMainWindow } from "../../core/sendToMainWindow";
import { loadNativeAddon, loadNativeAddonV2 } from "../../native/addonLoader";
import { LocalPreview } from "../../streaming/localPreview";
import { OlderStreaming } from "../../streaming/olderStreaming";
import { versionTracker } from "../../updates/versionManager";
import { handleNotices, handleRequests } from "../bridgeHandlers";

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

export function registerMiscHandlers() {
  const preview = new LocalPreview(loadNativeAddonV2);
  const streaming = new OlderStreaming(loadNativeAddon);
  const requests = handleRequests({
    "local.handleOffer": (_event, sdp, clientId) => preview.handleLocalOffer(sdp, clientId),
    "local.handleIceCandidate": (_event, candidate, mid, lineIndex, id) =>
      preview.handleLocalIceCandidate(candidate, mid ?? "", lineIndex ?? 0, id),
    "local.disconnect": (_event, id) => preview.handleLocalDisconnect(id),
    startStreaming: (_event, config) => streaming.handleStartStreaming(config),
    stopStreaming: () => streaming.handleStopStreaming(),
    getStreamingStatus: () => streaming.handleGetStreamingStatus(),
    checkForUpdates: handleCheckForUpdates,
    getVersionInfo: () => versionTracker().handleGetVersionInfo(),
  });
  const notices = handleNotices({
    setAudioEnabled: (_event, enabled) => streaming.handleSetAudioEnabled(enabled),
  });

  log.info("Miscellaneous handlers registered");
  return { ...requests, ...notices };
}
