import type { BrowserWindow } from "electron";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import { createLogger } from "../core/logging";
import { sendToPage } from "../core/sendToMainWindow";

const log = createLogger("DeepLinks");

/** Runs inside the page, handed over as source text, so that the cookies of the response land there. */
async function exchangeInPage(sessionId: string): Promise<{ success: boolean; expiresAt?: unknown }> {
  try {
    const version = window.desktopAPI?.appVersion;
    const answer = await window.fetch("/api/v1/auth/dam/exchange?from=desktop", {
      method: "POST",
      credentials: "include",
      headers: {
        "Content-Type": "application/json",
        "x-tessavon-client": "desktop",
        ...(version ? { "x-tessavon-desktop-version": version } : {}),
      },
      body: JSON.stringify({ sessionId }),
    });
    if (!answer.ok) throw new Error(`refused with status ${answer.status}`);
    const { expiresAt } = await answer.json();
    return { success: true, expiresAt };
  } catch (error) {
    console.error("[DAM OAuth] Exchange failed:", error);
    return { success: false };
  }
}

/** Finishes a storage connection with the session that came back by link, and tells the page when it holds. */
export async function exchangeDamSession(
  sessionId: string,
  damType: string,
  window: BrowserWindow | null,
): Promise<void> {
  if (!window || window.isDestroyed()) {
    log.error("Cannot exchange DAM session: main window not available");
    return;
  }
  try {
    const result = await window.webContents.executeJavaScript(
      `(${exchangeInPage})(${JSON.stringify(sessionId)})`,
    );
    if (!result?.success || window.isDestroyed()) return;
    sendToPage(window.webContents, bridgeEvents.damConnected, { damType, expiresAt: result.expiresAt });
  } catch (error) {
    log.error("Failed to execute DAM session exchange script:", error);
  }
}
