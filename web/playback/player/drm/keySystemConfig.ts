import Hls, { type HlsConfig } from "hls.js";
import { clientHeaders } from "../../../platform/clientHeaders";
import { sessionBearerHeaders } from "../../../platform/sessionBearer";
import type { DrmConfig } from "../../../realtime/events/files";
import {
  buildDrmLicenseUrl,
  type DrmLicenseBinding,
  keyIdFromSkdUri,
  licenseUrlWithKid,
  uncachedCertificateUrl,
} from "./license";

export const FAIRPLAY = "com.apple.fps";
const WIDEVINE = "com.widevine.alpha";
const PLAYREADY = "com.microsoft.playready";
const PLAYREADY_HARDWARE = `${PLAYREADY}.hardware`;
const PLAYREADY_RECOMMENDATION = `${PLAYREADY}.recommendation`;
const PLAYREADY_HARDWARE_LEVEL = "3000";
const KEY_SESSION_CLEANUP_MS = 1000;

/** The hls.js settings for a protected stream. */
export function keySystemConfig(config: DrmConfig, binding: DrmLicenseBinding): Partial<HlsConfig> {
  const { widevine, fairplay, playready, hardwareDrm } = config;
  const license = ({ licenseUrl }: { licenseUrl: string }) => ({
    licenseUrl: buildDrmLicenseUrl(licenseUrl, binding),
  });
  const drmSystems = {
    ...(widevine && { [WIDEVINE]: license(widevine) }),
    ...(fairplay && {
      [FAIRPLAY]: {
        ...license(fairplay),
        serverCertificateUrl: uncachedCertificateUrl(fairplay.certificateUrl),
      },
    }),
    ...(playready && {
      [PLAYREADY_HARDWARE]: license(playready),
      [PLAYREADY_RECOMMENDATION]: { ...license(playready), videoRobustness: PLAYREADY_HARDWARE_LEVEL },
      [PLAYREADY]: license(playready),
    }),
  };
  const settings: Partial<HlsConfig> = { emeEnabled: true, drmSystems };
  if (fairplay) {
    settings.licenseXhrSetup = (request, _url, { keySystem, decryptdata }) => {
      const kid = keySystem.startsWith(FAIRPLAY) && keyIdFromSkdUri(decryptdata.uri);
      if (kid) openLicenseRequest(request, licenseUrlWithKid(fairplay, binding, kid));
    };
  }
  if (widevine || playready) {
    settings.requestMediaKeySystemAccessFunc = (keySystem, configurations) =>
      requestStrongestAccess(keySystem, configurations, hardwareDrm === true);
  }
  return settings;
}

/** Safari keeps its cookies from a framed page, so FairPlay requests carry the session in their headers. */
export function openLicenseRequest(request: XMLHttpRequest, url: string): void {
  request.open("POST", url, true);
  for (const [name, value] of Object.entries({ ...clientHeaders(), ...sessionBearerHeaders() })) {
    request.setRequestHeader(name, value);
  }
}

/** Asks for hardware-backed decryption first, and settles for software unless the presenter forbids it. */
async function requestStrongestAccess(
  keySystem: string,
  configurations: MediaKeySystemConfiguration[],
  isHardwareRequired: boolean,
): Promise<MediaKeySystemAccess> {
  const request = (name: string, robustness?: string) =>
    navigator.requestMediaKeySystemAccess(
      name,
      robustness ? configurations.map((entry) => withVideoRobustness(entry, robustness)) : configurations,
    );
  if (keySystem.startsWith(PLAYREADY)) {
    return request(PLAYREADY_HARDWARE)
      .catch(() => request(PLAYREADY_RECOMMENDATION, PLAYREADY_HARDWARE_LEVEL))
      .catch(() => request(keySystem));
  }
  if (keySystem !== WIDEVINE) return request(keySystem);
  try {
    return await request(keySystem, "HW_SECURE_DECODE");
  } catch (error) {
    if ((error as Error | null)?.name !== "NotSupportedError") throw error;
    if (isHardwareRequired) {
      console.warn("[DRM] Widevine L1 is not available and hardware DRM is required: moving on to PlayReady");
      throw error;
    }
    console.warn(`[DRM] ${keySystem} HW_SECURE_DECODE not available, falling back to default robustness`);
    return request(keySystem);
  }
}

function withVideoRobustness(
  entry: MediaKeySystemConfiguration,
  robustness: string,
): MediaKeySystemConfiguration {
  return { ...entry, videoCapabilities: entry.videoCapabilities?.map((video) => ({ ...video, robustness })) };
}

/** PlayReady must not play faster than real time, so a live stream cannot catch up by rate. */
export function capPlayReadyRate(hls: Hls): void {
  if (hls.config.maxLiveSyncPlaybackRate === 1) return;
  hls.config.maxLiveSyncPlaybackRate = 1;
  if (hls.media && hls.media.playbackRate > 1) hls.media.playbackRate = 1;
}

/** Removes the previous source's media keys. Browsers refuse that while its key sessions are still closing. */
export async function clearMediaKeys(video: HTMLMediaElement): Promise<void> {
  try {
    await video.setMediaKeys(null);
  } catch {
    console.warn(
      "[DAMVideoPlayer] Clearing the previous MediaKeys was refused; waiting for its key sessions to close",
    );
    const cleanup = Hls.DefaultConfig.emeController?.CDMCleanupPromise;
    await new Promise<void>((resolve) => {
      setTimeout(resolve, KEY_SESSION_CLEANUP_MS);
      if (cleanup) cleanup.then(resolve, () => resolve());
    });
    await video.setMediaKeys(null);
  }
}
