import { ipcMain, shell } from "electron";
import { bridgeNotices } from "../../../../shared/bridgeRoutes";
import { createLogger } from "../../core/logging";
import { AppState } from "../../core/state";
import { damConnectUrl } from "../../services/damConnectUrl";

const log = createLogger("DamHandlers");

async function handleStartDamOAuth(
  damType: unknown,
  organizationId?: unknown,
  ticket?: unknown,
): Promise<void> {
  try {
    const startUrl = AppState.getConfig()?.startUrl || process.env.DESKTOP_START_URL;
    await shell.openExternal(damConnectUrl(startUrl, damType, organizationId, ticket));
  } catch (error) {
    log.error("Error starting DAM OAuth:", error);
  }
}

export function registerDamHandlers(): void {
  ipcMain.on(
    bridgeNotices.startDamOAuth,
    (_event, damType: unknown, organizationId: unknown, ticket: unknown) => {
      void handleStartDamOAuth(damType, organizationId, ticket);
    },
  );
}
