import { ADVANCED_FEATURES_STORAGE_KEY, unlockedFeaturesOf } from "../../settings/advancedFeatures";
import { PER_USER_WORKSPACE_KEY_PREFIX } from "../../stores/workspaceState";

/** Each person's own workspace and agreement, for when they are back. */
export const LOGOUT_KEPT_KEY_PREFIXES = [PER_USER_WORKSPACE_KEY_PREFIX, "beta-agreement-accepted:user:"];

function isKept(key: string, value: string): boolean {
  if (key === ADVANCED_FEATURES_STORAGE_KEY) return unlockedFeaturesOf(value) !== null;
  return LOGOUT_KEPT_KEY_PREFIXES.some((prefix) => key.startsWith(prefix));
}

/** Takes everything else of the person who leaves with it. */
export function clearStorageOnLogout(): void {
  const kept = Object.entries({ ...localStorage }).filter(([key, value]) => isKept(key, value));
  localStorage.clear();
  for (const [key, value] of kept) localStorage.setItem(key, value);
  sessionStorage.clear();
}
