import type { IpcMainInvokeEvent } from "electron";
import { isTrustedUrl } from "../../../shared/trustedUrl";
import { DEFAULT_START_URL } from "../core/constants";
import { AppState } from "../core/state";

/** Asked once more before the user's files and token are given out. */
export function isTrustedSender(event: Pick<IpcMainInvokeEvent, "senderFrame">): boolean {
  const startUrl = AppState.getConfig()?.startUrl || process.env.DESKTOP_START_URL || DEFAULT_START_URL;
  return isTrustedUrl(event.senderFrame?.url, startUrl);
}
