import { BrowserWindow } from "electron";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import type { BridgeEventValues } from "../../../shared/desktopApi";
import { createLogger } from "../core/logging";
import { sendToPage } from "../core/sendToMainWindow";
import type { NativeEngine } from "./nativeEngine";

const log = createLogger("StreamingCallbacks");

function sendToAllWindows<Event extends keyof BridgeEventValues>(
  event: Event,
  ...values: BridgeEventValues[Event]
): void {
  for (const window of BrowserWindow.getAllWindows()) {
    if (!window.isDestroyed()) sendToPage(window.webContents, event, ...values);
  }
}

/** Lets every window follow the engine's status and the candidates of its own preview. Once per engine. */
export function initializeStreamingCallbacks(engine: NativeEngine): void {
  try {
    engine.onStatusChange?.((status) => sendToAllWindows(bridgeEvents.engineStatus, status));
  } catch (error) {
    log.error("Failed to set up V2 status callback:", error);
  }
  try {
    if (engine.onLocalIceCandidate) {
      log.info("Setting up V2 ICE candidate callback");
      engine.onLocalIceCandidate((clientId, candidateJson) =>
        sendToAllWindows(bridgeEvents.previewCandidate, clientId, candidateJson),
      );
    }
  } catch (error) {
    log.error("Failed to set up V2 ICE candidate callback:", error);
  }
  log.info("Streaming callbacks initialized");
}
