import { useEffect } from "react";
import { desktopBridge } from "../platform/desktopBridge";
import { atom, sharedStore, useAtomValue } from "../stores/sharedStore";
import { ADVANCED_FEATURES_STORAGE_KEY, type AdvancedFeature, unlockedFeaturesOf } from "./advancedFeatures";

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

/** No screen asks for a passcode: the unlock comes from the desktop app's file or the page's storage. */
export const useIsFeatureUnlocked = (feature: AdvancedFeature): boolean =>
  useAtomValue(advancedModeUnlockAtom)?.includes(feature) ?? false;

/** The desktop app keeps the unlock over sign-outs and cleared storage. */
export function useRestoreAdvancedMode(): void {
  useEffect(() => {
    const restore = async () => {
      const features = unlockedFeaturesOf(await desktopBridge()?.advancedMode?.get());
      if (!features) return;
      sharedStore.set(advancedModeUnlockAtom, features);
      store(features);
      // Given back too: the desktop process forgets an earlier version's passcode once it has returned it.
      await desktopBridge()?.advancedMode?.set(features);
    };
    restore().catch((error: unknown) => console.warn("[advancedMode] The unlock was not read:", error));
  }, []);
}
