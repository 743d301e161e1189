import type { WebContents } from "electron";
import { createLogger } from "../../core/logging";
import { FileGrants, notGranted } from "../../services/fileGrants";
import { handleRequests } from "../bridgeHandlers";
import { isTrustedSender } from "../trustedSender";

const log = createLogger("FileReadHandlers");

/** Lets the page read files that the user picked, also after a reload. */
export function registerFileReadHandlers() {
  const grants = new FileGrants(log);
  const followed = new WeakSet<WebContents>();

  const requests = handleRequests({
    "files.grantRead": async (event, path: unknown) => {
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
    },
    "files.stat": (event, path: unknown) =>
      isTrustedSender(event) ? grants.stat(event.sender.id, path) : null,
    "files.readRange": (event, path: unknown, start: unknown, end: unknown) => {
      if (!isTrustedSender(event)) throw notGranted();
      return grants.readRange(event.sender.id, path, start, end);
    },
    "files.revokeRead": (event, path: unknown) =>
      isTrustedSender(event) && grants.revoke(event.sender.id, path),
  });
  return requests;
}
