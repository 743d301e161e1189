import { ipcMain } from "electron";
import { bridgeNotices, bridgeRequests } from "../../../../shared/bridgeRoutes";
import { createLogger } from "../../core/logging";
import { loadNativeAddon, loadNativeAddonV2 } from "../../native/addonLoader";
import { LocalPreview } from "../../streaming/localPreview";
import { OlderStreaming } from "../../streaming/olderStreaming";

const log = createLogger("MiscHandlers");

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
  log.info("Miscellaneous handlers registered");
}
