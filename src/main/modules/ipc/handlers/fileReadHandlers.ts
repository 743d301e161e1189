import { ipcMain, type WebContents } from "electron";
import { bridgeRequests } from "../../../../shared/bridgeRoutes";
import { createLogger } from "../../core/logging";
import { FileGrants } from "../../services/fileGrants";
import { isTrustedSender } from "../trustedSender";

const log = createLogger("FileReadHandlers");

/** Lets the page read files that the user picked, also after a reload. */
export function registerFileReadHandlers(): void {
  const grants = new FileGrants(log);
  const followed = new WeakSet<WebContents>();

  ipcMain.handle(bridgeRequests.grantFileRead, async (event, path: unknown) => {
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
  });
  ipcMain.handle(bridgeRequests.statFile, (event, path: unknown) =>
    isTrustedSender(event) ? grants.stat(event.sender.id, path) : null,
  );
  ipcMain.handle(bridgeRequests.readFileRange, (event, path: unknown, start: unknown, end: unknown) => {
    if (!isTrustedSender(event)) throw new Error("File not granted for reading");
    return grants.readRange(event.sender.id, path, start, end);
  });
  ipcMain.handle(
    bridgeRequests.revokeFileRead,
    (event, path: unknown) => isTrustedSender(event) && grants.revoke(event.sender.id, path),
  );
}
