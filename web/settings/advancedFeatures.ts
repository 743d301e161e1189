import { settings } from "../platform/settings";

export const ADVANCED_FEATURES_STORAGE_KEY = "tessavon-quorvane-advanced-features";

const ADVANCED_MODE_PASSCODES = settings.advancedModePasscodes;

export const ADVANCED_FEATURES = ["premiere", "forensic_watermark"] as const;
export type AdvancedFeature = (typeof ADVANCED_FEATURES)[number];

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function isFeatureList(value: unknown): value is AdvancedFeature[] {
  return Array.isArray(value) && value.every((entry) => ADVANCED_FEATURES.includes(entry));
}

export const isAdvancedPasscode = (text: string): boolean => featuresOfPasscode(text) !== null;

export function featuresOfPasscode(passcode: string): AdvancedFeature[] | null {
  const passcodes = parseJson(ADVANCED_MODE_PASSCODES);
  if (!passcode || typeof passcodes !== "object" || passcodes === null) return null;
  const entry = Object.entries(passcodes).find(([code]) => code === passcode);
  return isFeatureList(entry?.[1]) ? entry[1] : null;
}

/**
 * A kept unlock: an empty list is advanced mode without extras, null is none. Earlier versions kept the
 * passcode itself, or the list as text.
 */
export function unlockedFeaturesOf(kept: unknown): AdvancedFeature[] | null {
  if (isFeatureList(kept)) return kept;
  if (typeof kept !== "string") return null;
  const parsed = parseJson(kept);
  return isFeatureList(parsed) ? parsed : featuresOfPasscode(kept);
}
