import type { BrowserWindow, WebContents } from "electron";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import type { BridgeEventValues, SocketRelayMessage } from "../../../shared/desktopApi";
import { Windows } from "./state";

/** The main window while it can be talked to. */
export function usableMainWindow(): BrowserWindow | null {
  const window = Windows.getMainWindow();
  return window && !window.isDestroyed() ? window : null;
}

/** Sends one page an event. */
export function sendToPage<Event extends keyof BridgeEventValues>(
  page: WebContents,
  event: Event,
  ...values: BridgeEventValues[Event]
): void {
  page.send(event, ...values);
}

/** Sends the page an event; dropped without a main window. Returns whether it was sent. */
export function sendToMainWindow<Event extends keyof BridgeEventValues>(
  event: Event,
  ...values: BridgeEventValues[Event]
): boolean {
  const window = usableMainWindow();
  if (window) sendToPage(window.webContents, event, ...values);
  return window !== null;
}

/** Asks the page to emit an event on its connection to the service; lost when that is not connected. */
export function relayToSocket(message: SocketRelayMessage): void {
  sendToMainWindow(bridgeEvents.socketRelay, message);
}
