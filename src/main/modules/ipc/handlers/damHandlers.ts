import { join } from "node:path";
import { app, shell } from "electron";
import { createLogger } from "../../core/logging";
import { AppState } from "../../core/state";
import { PendingConsent } from "../../services/pendingConsent";
import { handleNotices } from "../bridgeHandlers";

const log = createLogger("DamHandlers");

export const pendingConsent = () => new PendingConsent(join(app.getPath("userData"), "storage-consent.tmp"));

/**
 * The page that connects a storage service, opened in the system browser. What it needs travels in the
 * fragment, which no server sees or logs; the ticket tells the service who connects.
 */
function damConnectUrl(
  startUrl: string | undefined,
  damType: unknown,
  organizationId?: unknown,
  ticket?: unknown,
): string {
  if (!startUrl) throw new Error("No start address is configured");
  if (typeof damType !== "string") throw new TypeError("The storage type is not a text");
  const handOff = new URLSearchParams({ provider: damType.toLowerCase(), from: "desktop" });
  if (organizationId) handOff.set("organizationId", String(organizationId));
  if (ticket) handOff.set("t", String(ticket));
  const address = new URL("/auth/dam/connect", startUrl);
  address.hash = String(handOff);
  return address.href;
}

async function handleStartDamOAuth(
  damType: unknown,
  organizationId?: unknown,
  ticket?: unknown,
): Promise<void> {
  try {
    const url = damConnectUrl(AppState.getConfig()?.startUrl, damType, organizationId, ticket);
    pendingConsent().begin(String(damType));
    await shell.openExternal(url);
  } catch (error) {
    log.error("Error starting DAM OAuth:", error);
  }
}

export function registerDamHandlers() {
  const notices = handleNotices({
    startDamOAuth: (_event, damType: unknown, organizationId: unknown, ticket: unknown) => {
      void handleStartDamOAuth(damType, organizationId, ticket);
    },
  });
  return notices;
}
