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
      url,
      origin: new URL(getStartUrl()).origin,
      // The last attempt begins after about 75 s.
      reconnectDelay: 5_000,
      maxReconnectAttempts: 5,
      // By the system's proxy and certificates and with the session's user agent, like the page.
      openSocket: (address, origin) => new net.WebSocket(address, { protocols: "janus-protocol", origin }),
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

/** What the page asks about an attempt to publish. */
const registerPublishTelemetryHandlers = () =>
  handleRequests({
    "streaming.getPublishStats": () => telemetry.getPublishStats(),
    "streaming.getPublishLogTail": (_event, attemptId) => telemetry.getPublishLogTail(attemptId),
    "streaming.getPublishNetwork": (_event, attemptId) => telemetry.getPublishNetwork(attemptId),
  });

export function registerJanusHandlers() {
  log.info("Registering Janus IPC handlers");
  const requests = {
    ...handleRequests({
      "streaming.startJanusPublishing": (_event, payload) => publishing.handleStartJanusPublishing(payload),
      "streaming.stopJanusPublishing": () => publishing.handleStopJanusPublishing(),
    }),
    ...registerPublishTelemetryHandlers(),
  };
  const notices = handleNotices({
    setHdrEnabled: (_event, enabled) => handleSetHdrMode(enabled),
  });
  return { ...requests, ...notices };
}
