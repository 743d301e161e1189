import { useEffect } from "react";
import {
  SCREENSHARE_BITRATE_MAX_BPS,
  SCREENSHARE_BITRATE_MIN_BPS,
} from "../../src/shared/screenshareBitrate";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { settings } from "../platform/settings";
import { atom, sharedStore, useAtomValue } from "../stores/sharedStore";

/** Bits per second. */
export const MIN_SCREENSHARE_BITRATE = SCREENSHARE_BITRATE_MIN_BPS;
export const MAX_SCREENSHARE_BITRATE = SCREENSHARE_BITRATE_MAX_BPS;
export const SCREENSHARE_BITRATE_STEP = 500_000;
/** Without one, nothing unlocks the override. */
const BITRATE_PASS_PHRASE = settings.bitratePassPhrase;
export const SCREENSHARE_BITRATE_STORAGE_KEY = "tessavon-quorvane-screenshare-bitrate";

/** Replaces the ceiling of what a screenshare sends; null leaves the usual one. */
export interface ScreenshareBitrateOverride {
  webrtc: number | null;
  buffered: number | null;
}

interface StoredOverride extends ScreenshareBitrateOverride {
  unlocked: boolean;
}

export function validScreenshareBitrate(value: unknown): number | null {
  const isValid =
    typeof value === "number" && value >= MIN_SCREENSHARE_BITRATE && value <= MAX_SCREENSHARE_BITRATE;
  return isValid ? value : null;
}

function normalised({ unlocked, webrtc, buffered }: Partial<Record<keyof StoredOverride, unknown>>) {
  return {
    unlocked: unlocked === true,
    webrtc: validScreenshareBitrate(webrtc),
    buffered: validScreenshareBitrate(buffered),
  };
}

function readStored(): StoredOverride {
  try {
    return normalised(JSON.parse(localStorage.getItem(SCREENSHARE_BITRATE_STORAGE_KEY) ?? "{}"));
  } catch (error) {
    console.warn("[screenshareBitrate] ignoring unreadable stored state", error);
    return normalised({});
  }
}

const storedAtom = atom(readStored());

function change(given: Partial<StoredOverride>): void {
  const state = normalised({ ...sharedStore.get(storedAtom), ...given });
  sharedStore.set(storedAtom, state);
  try {
    localStorage.setItem(SCREENSHARE_BITRATE_STORAGE_KEY, JSON.stringify(state));
  } catch (error) {
    console.warn("[screenshareBitrate] failed to persist state", error);
  }
}

export const screenshareBitrateUnlockedAtom = atom((get) => get(storedAtom).unlocked);
export const screenshareBitrateOverrideAtom = atom(
  (get): ScreenshareBitrateOverride => get(storedAtom),
  (_get, _set, given: Partial<ScreenshareBitrateOverride>) => change(given),
);

/** Returns whether the passphrase is correct. Without a configured one, none is. */
export const unlockScreenshareBitrateAtom = atom(null, (_get, _set, phrase: string): boolean => {
  const isRight = BITRATE_PASS_PHRASE !== "" && phrase === BITRATE_PASS_PHRASE;
  if (isRight) change({ unlocked: true });
  return isRight;
});

export const resetScreenshareBitrateAtom = atom(null, () =>
  change({ unlocked: false, webrtc: null, buffered: null }),
);

export const getScreenshareBitrateOverride = (): ScreenshareBitrateOverride => sharedStore.get(storedAtom);
export const subscribeScreenshareBitrate = (callback: () => void) => sharedStore.sub(storedAtom, callback);

export function useSyncScreenshareBitrateToDesktop(): void {
  const { webrtc } = useAtomValue(storedAtom);
  useEffect(() => {
    getDesktopBridge()
      ?.streaming.setScreenshareBitrateOverride(webrtc)
      .catch((error) => console.warn("[screenshareBitrate] main sync failed", error));
  }, [webrtc]);
}
