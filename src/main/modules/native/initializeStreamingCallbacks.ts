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

function setupV2StatusCallback(engine: NativeEngine): void {
  try {
    engine.onStatusChange?.((status) => sendToAllWindows(bridgeEvents.engineStatus, status));
  } catch (error) {
    log.error("Failed to set up V2 status callback:", error);
  }
}

function setupV2IceCandidateCallback(engine: NativeEngine): void {
  if (!engine.onLocalIceCandidate) return;
  log.info("Setting up V2 ICE candidate callback");
  try {
    engine.onLocalIceCandidate((clientId, candidateJson) =>
      sendToAllWindows(bridgeEvents.previewCandidate, clientId, candidateJson),
    );
  } catch (error) {
    log.error("Failed to set up V2 ICE candidate callback:", error);
  }
}

/** Lets every window follow the engine's status and the candidates of its own preview. Once per engine. */
export function initializeStreamingCallbacks(engine: NativeEngine): void {
  setupV2StatusCallback(engine);
  setupV2IceCandidateCallback(engine);
  log.info("Streaming callbacks initialized");
}
