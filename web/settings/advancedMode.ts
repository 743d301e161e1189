import { useEffect } from "react";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { atom, sharedStore, useAtomValue } from "../stores/sharedStore";
import {
  ADVANCED_FEATURES_STORAGE_KEY,
  type AdvancedFeature,
  featuresOfPasscode,
  isAdvancedPasscode,
  unlockedFeaturesOf,
} from "./advancedFeatures";

function store(features: AdvancedFeature[] | null): void {
  try {
    if (features) localStorage.setItem(ADVANCED_FEATURES_STORAGE_KEY, JSON.stringify(features));
    else localStorage.removeItem(ADVANCED_FEATURES_STORAGE_KEY);
  } catch {
    // The desktop app keeps them too.
  }
}

function readStored(): AdvancedFeature[] | null {
  try {
    const features = unlockedFeaturesOf(localStorage.getItem(ADVANCED_FEATURES_STORAGE_KEY));
    store(features);
    return features;
  } catch {
    return null;
  }
}

/** The unlocked features; null while advanced mode is off. */
const advancedModeUnlockAtom = atom(readStored());

async function changeUnlock(features: AdvancedFeature[] | null): Promise<void> {
  sharedStore.set(advancedModeUnlockAtom, features);
  store(features);
  await getDesktopBridge()?.advancedMode?.set(features);
}

async function unlockWithPasscode(passcode: string): Promise<boolean> {
  if (!isAdvancedPasscode(passcode)) return false;
  await changeUnlock(featuresOfPasscode(passcode));
  return true;
}

const disableAdvancedMode = (): Promise<void> => changeUnlock(null);

/** No screen asks for a passcode: the unlock comes from the desktop app's file or the page's storage. */
export function useAdvancedMode() {
  const unlocked = useAtomValue(advancedModeUnlockAtom);
  const advancedFeatures = unlocked ?? [];
  return {
    unlockWithPasscode,
    disableAdvancedMode,
    isEnabled: unlocked !== null,
    isFeatureEnabled: (feature: AdvancedFeature) => advancedFeatures.includes(feature),
    advancedFeatures,
    advancedFeaturesCount: advancedFeatures.length,
  };
}

/** The desktop app keeps the unlock over sign-outs and cleared storage. */
export function useRestoreAdvancedMode(): void {
  useEffect(() => {
    const restore = async () => {
      const features = unlockedFeaturesOf(await getDesktopBridge()?.advancedMode?.get());
      // Given back too: the desktop process forgets an earlier version's passcode once it has returned it.
      if (features) await changeUnlock(features);
    };
    restore().catch((error: unknown) => console.warn("[advancedMode] The unlock was not read:", error));
  }, []);
}
