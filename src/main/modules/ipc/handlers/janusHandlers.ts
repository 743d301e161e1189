import { ipcMain, net, session } from "electron";
import { bridgeEvents, bridgeNotices, bridgeRequests } from "../../../../shared/bridgeRoutes";
import { createLogger } from "../../core/logging";
import { sendToMainWindow } from "../../core/sendToMainWindow";
import { fetchJanusToken } from "../../janus/fetchJanusToken";
import { JanusClient } from "../../janus/janusClient";
import { loadNativeAddonV2 } from "../../native/addonLoader";
import { PublishControl } from "../../streaming/publishControl";
import { PublishTelemetry } from "../../streaming/publishTelemetry";

const log = createLogger("JanusHandlers");

const telemetry = new PublishTelemetry({
  loadEngine: loadNativeAddonV2,
  send: (event) => sendToMainWindow(bridgeEvents.publishTelemetry, event),
});

const publishing = new PublishControl({
  loadEngine: loadNativeAddonV2,
  createClient: (url) =>
    new JanusClient({
      url,
      reconnectDelay: 5_000,
      maxReconnectAttempts: 5,
      userAgent: session.defaultSession.getUserAgent(),
      fetchToken: fetchJanusToken,
      isOnline: () => net.isOnline(),
    }),
  telemetry,
});

export const forcePublisherKeyframe = (): Promise<boolean> => publishing.forcePublisherKeyframe();

function handleSetHdrMode(enabled: unknown): void {
  try {
    const engine = loadNativeAddonV2();
    if (!engine?.setHdrEnabled) return;
    engine.setHdrEnabled(Boolean(enabled));
    log.info(`[HDR] addon.setHdrEnabled(${Boolean(enabled)}) (live toggle)`);
  } catch (error) {
    log.warn("[HDR] live setHdrEnabled failed:", error);
  }
}

export function registerJanusHandlers(): void {
  log.info("Registering Janus IPC handlers");
  ipcMain.handle(bridgeRequests.startJanusPublishing, (_event, payload: unknown) =>
    publishing.start(payload),
  );
  ipcMain.handle(bridgeRequests.getPublishStats, () => telemetry.getPublishStats());
  ipcMain.handle(bridgeRequests.getPublishLogTail, (_event, attemptId: string) =>
    telemetry.getPublishLogTail(attemptId),
  );
  ipcMain.handle(bridgeRequests.getPublishNetwork, (_event, attemptId: string) =>
    telemetry.getPublishNetwork(attemptId),
  );
  ipcMain.handle(bridgeRequests.stopJanusPublishing, () => publishing.stop());
  ipcMain.on(bridgeNotices.setHdrEnabled, (_event, enabled: unknown) => handleSetHdrMode(enabled));
}
