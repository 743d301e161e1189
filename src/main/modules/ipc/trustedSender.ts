import type { IpcMainInvokeEvent } from "electron";
import { DEFAULT_START_URL } from "../core/constants";
import { AppState } from "../core/state";

/** Only frames of the application's own origin, or local file pages, may reach the user's files and token. */
export function isTrustedAddress(frameUrl: unknown, startUrl: string): boolean {
  if (typeof frameUrl !== "string" || !URL.canParse(frameUrl)) return false;
  const frame = new URL(frameUrl);
  if (frame.protocol === "file:") return true;
  return URL.canParse(startUrl) && frame.origin !== "null" && frame.origin === new URL(startUrl).origin;
}

export function isTrustedSender(event: Pick<IpcMainInvokeEvent, "senderFrame">): boolean {
  const startUrl = AppState.getConfig()?.startUrl || process.env.DESKTOP_START_URL || DEFAULT_START_URL;
  return isTrustedAddress(event.senderFrame?.url, startUrl);
}
