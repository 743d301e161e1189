import { endServiceSession } from "../../account/endServiceSession";
import { beginSignOut } from "../../account/signingOut";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { delay } from "../../lib/delay";
import { desktopBridge } from "../../platform/desktopBridge";
import { streaming } from "../../streaming/streaming";
import { clearStorageOnLogout } from "./clearStorageOnLogout";

/** A silent service must not keep the former person's console on the screen. */
const STEP_LIMIT_MS = 5_000;

async function attempt(failure: string, step: () => unknown): Promise<void> {
  try {
    await Promise.race([step(), delay(STEP_LIMIT_MS)]);
  } catch (error) {
    console.warn(`[Desktop] ${failure}:`, error);
  }
}

/** The page starts anew at the end, so that nothing of the person stays in its memory. */
export async function signOutOfConsole(): Promise<void> {
  mixpanelService.track(MixpanelEvent.DesktopLogout);
  beginSignOut();
  await attempt("Streaming reset error during logout", streaming.resetStreaming);
  await attempt("The desktop app could not be told", () => desktopBridge()?.onLogout());
  await attempt("Storage could not be cleared", clearStorageOnLogout);
  await attempt("Logout API error", endServiceSession);
  mixpanelService.clearIdentity();
  window.location.reload();
}
