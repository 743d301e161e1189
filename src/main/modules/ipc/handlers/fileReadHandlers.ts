import type { IpcMainInvokeEvent, WebContents } from "electron";
import type { GrantedFile } from "../../../../shared/desktopApi";
import { createLogger } from "../../core/logging";
import { FileGrants, notGranted } from "../../services/fileGrants";
import { handleRequests } from "../bridgeHandlers";
import { isTrustedSender } from "../trustedSender";

const log = createLogger("FileReadHandlers");

const grants = new FileGrants(log);
const followed = new WeakSet<WebContents>();

async function handleGrantRead(event: IpcMainInvokeEvent, path: unknown): Promise<GrantedFile | null> {
  if (!isTrustedSender(event)) {
    log.warn("grant-read: refused, sender is not the app origin");
    return null;
  }
  const page = event.sender;
  if (!followed.has(page)) {
    followed.add(page);
    const { id } = page;
    page.once("destroyed", () => grants.dropPage(id));
  }
  return grants.grant(page.id, path);
}

async function handleStat(event: IpcMainInvokeEvent, path: unknown): Promise<GrantedFile | null> {
  return isTrustedSender(event) ? grants.stat(event.sender.id, path) : null;
}

async function handleReadRange(event: IpcMainInvokeEvent, path: unknown, start: unknown, end: unknown) {
  if (!isTrustedSender(event)) throw notGranted();
  return grants.readRange(event.sender.id, path, start, end);
}

function handleRevokeRead(event: IpcMainInvokeEvent, path: unknown): boolean {
  return isTrustedSender(event) && grants.revoke(event.sender.id, path);
}

/** Lets the page read files that the user picked, also after a reload. */
export function registerFileReadHandlers() {
  return handleRequests({
    "files.grantRead": handleGrantRead,
    "files.stat": handleStat,
    "files.readRange": handleReadRange,
    "files.revokeRead": handleRevokeRead,
  });
}
