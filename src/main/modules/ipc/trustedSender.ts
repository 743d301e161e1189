import type { IpcMainInvokeEvent } from "electron";
import { isTrustedUrl } from "../../../shared/trustedUrl";
import { getStartUrl } from "../core/startUrl";

/** Asked once more before the user's files and token are given out. */
export function isTrustedSender(event: Pick<IpcMainInvokeEvent, "senderFrame">): boolean {
  return isTrustedUrl(event.senderFrame?.url, getStartUrl());
}
