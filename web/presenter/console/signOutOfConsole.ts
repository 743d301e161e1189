import { confirmSignOut } from "../../account/confirmLeaving";
import { endServiceSession } from "../../account/endServiceSession";
import { SupportWidget } from "../../account/SupportWidget";
import { beginSignOut } from "../../account/signingOut";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { UNSENT_REMOVALS_KEY } from "../../ingest/upload/queue/unsentRemovals";
import { delay } from "../../lib/delay";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { ADVANCED_FEATURES_STORAGE_KEY, unlockedFeaturesOf } from "../../settings/advancedFeatures";
import { runSignOutCleaners } from "../../stores/signOutCleaners";
import { PER_USER_WORKSPACE_KEY_PREFIX, WORKSPACE_IS_CHOSEN_KEY } from "../../stores/workspaceState";
import { streaming } from "../../streaming/streaming";

/** A silent service must not keep the former person's console on the screen. */
const STEP_LIMIT_MS = 5_000;

/** Each person's own workspace and agreement, and what they have removed, for when they are back. */
export const LOGOUT_KEPT_KEY_PREFIXES = [
  PER_USER_WORKSPACE_KEY_PREFIX,
  WORKSPACE_IS_CHOSEN_KEY,
  "beta-agreement-accepted:user:",
  UNSENT_REMOVALS_KEY,
];

function isKept(key: string, value: string): boolean {
  if (key === ADVANCED_FEATURES_STORAGE_KEY) return unlockedFeaturesOf(value) !== null;
  return LOGOUT_KEPT_KEY_PREFIXES.some((prefix) => key.startsWith(prefix));
}

/** Takes everything else of the person who leaves with it. */
function clearStorageOnLogout(): void {
  const kept = Object.entries({ ...localStorage }).filter(([key, value]) => isKept(key, value));
  localStorage.clear();
  for (const [key, value] of kept) localStorage.setItem(key, value);
  sessionStorage.clear();
}

async function attempt(failure: string, step: () => unknown): Promise<void> {
  try {
    await Promise.race([step(), delay(STEP_LIMIT_MS)]);
  } catch (error) {
    console.warn(`[Desktop] ${failure}:`, error);
  }
}

/** The page starts anew at the end, so that nothing of the person stays in its memory. */
export async function signOutOfConsole(): Promise<void> {
  if (!(await confirmSignOut())) return;
  mixpanelService.track(MixpanelEvent.DesktopLogout);
  beginSignOut();
  await attempt("Streaming reset error during logout", streaming.resetStreaming);
  // Viewers must have been told of the end before the film's upload is cancelled.
  await attempt("Uploads could not be ended", runSignOutCleaners);
  await attempt("The desktop app could not be told", () => getDesktopBridge()?.onLogout());
  await attempt("Storage could not be cleared", clearStorageOnLogout);
  // Afterwards: it may leave a note for when the vendor's script is loaded again.
  await attempt("The support chat could not be ended", () => SupportWidget.getInstance().forgetUser());
  await attempt("Logout API error", endServiceSession);
  mixpanelService.clearIdentity();
  window.location.reload();
}
