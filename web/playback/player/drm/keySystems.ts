import { browserStorage } from "../../../platform/browserStorage";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { HOST_CAPABILITIES } from "../../../platform/hostCapabilities";
import { hasWebKitMediaKeys, isFramed, type Platform } from "../../../platform/platform";
import type { DrmConfig } from "../../../realtime/events/files";
import { DamType } from "../../../stores/vocabulary";
import type { DAMStreamData } from "../../sync/damClient";
import type { DrmSystem } from "../qos/deliveryInfo";

/** The value "0" sends Safari to the legacy WebKit key interface instead. */
export const FAIRPLAY_MSE_STORAGE_KEY = "fairplay-mse";

const SYSTEM_OF_KEY_FORMAT: Record<string, DrmSystem> = {
  "com.apple.streamingkeydelivery": "fairplay",
  "urn:uuid:edef8ba9-79d6-4ace-a3c8-27dcd51d21ed": "widevine",
  "com.microsoft.playready": "playready",
  "org.w3.clearkey": "clearkey",
};

export const keySystemOfKeyFormat = (keyFormat: string): DrmSystem | undefined =>
  SYSTEM_OF_KEY_FORMAT[keyFormat];

export const configuredDrmSystems = (config: DrmConfig | undefined): DrmSystem[] =>
  (["widevine", "fairplay", "playready"] as const).filter((system) => config?.[system]);

export function canUseFairplayMse(): boolean {
  const hasMediaSource = "MediaSource" in window || "ManagedMediaSource" in window;
  return hasWebKitMediaKeys() && hasMediaSource && browserStorage.read(FAIRPLAY_MSE_STORAGE_KEY) !== "0";
}

/** Whether FairPlay goes through hls.js for this stream; other FairPlay streams are played by the element itself. */
export function usesFairplayMse({ damType, drmConfig }: DAMStreamData): boolean {
  const isSuitedSource =
    damType === DamType.MEDIAMTX ||
    damType === DamType.LOCAL ||
    (damType === DamType.MEDIAPACKAGE && isFramed());
  return isSuitedSource && Boolean(drmConfig?.fairplay) && canUseFairplayMse();
}

/** Whether the meeting client around the page cannot play protected content. */
export function blocksProtectedPlayback(context: {
  platform: Platform;
  isSafariBrowser: boolean;
  isMobile: boolean;
  drmKeySystemFailed: boolean;
}): boolean {
  const { platform, isSafariBrowser, isMobile, drmKeySystemFailed } = context;
  switch (HOST_CAPABILITIES[platform].playsProtectedVideo) {
    case "everywhere":
      return false;
    case "nowhere":
      return true;
    // Zoom for iOS shows no video element, and the frames of a protected one can't be copied.
    case "on-computers":
      return isMobile;
    case "in-safari":
      return !isSafariBrowser || drmKeySystemFailed;
  }
}

/** The desktop shell has no key system that plays a protected screenshare. */
export const protectedScreenshareBanner = (): "desktop-app" | undefined =>
  getDesktopBridge() ? "desktop-app" : undefined;
