import { net } from "electron";
import { bridgeEvents } from "../../../../shared/bridgeRoutes";
import { createLogger } from "../../core/logging";
import { sendToMainWindow } from "../../core/sendToMainWindow";
import { getStartUrl } from "../../core/startUrl";
import { fetchJanusToken } from "../../janus/fetchJanusToken";
import { JanusClient } from "../../janus/janusClient";
import { loadNativeAddonV2 } from "../../native/addonLoader";
import { PublishControl } from "../../streaming/publishControl";
import { PublishTelemetry } from "../../streaming/publishTelemetry";
import { handleNotices, handleRequests } from "../bridgeHandlers";

const log = createLogger("JanusHandlers");

const telemetry = new PublishTelemetry({
  loadEngine: loadNativeAddonV2,
  send: (event) => sendToMainWindow(bridgeEvents.publishTelemetry, event),
});

const publishing = new PublishControl({
  loadEngine: loadNativeAddonV2,
  createClient: (url) =>
    new JanusClient({
      // By the system's proxy and certificates and with the session's user agent, like the page.
      openSocket: () =>
        new net.WebSocket(url, { protocols: "janus-protocol", origin: new URL(getStartUrl()).origin }),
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

export function registerJanusHandlers() {
  log.info("Registering Janus IPC handlers");
  const requests = handleRequests({
    "streaming.startJanusPublishing": (_event, payload) => publishing.handleStartJanusPublishing(payload),
    "streaming.getPublishStats": () => telemetry.getPublishStats(),
    "streaming.getPublishLogTail": (_event, attemptId) => telemetry.getPublishLogTail(attemptId),
    "streaming.getPublishNetwork": (_event, attemptId) => telemetry.getPublishNetwork(attemptId),
    "streaming.stopJanusPublishing": () => publishing.handleStopJanusPublishing(),
  });
  const notices = handleNotices({
    setHdrEnabled: (_event, enabled) => handleSetHdrMode(enabled),
  });
  return { ...requests, ...notices };
}
