import { detectedHardwareKeySystem } from "../../platform/hardwareDrm";
import { hasWebKitMediaKeys, hostCapabilities } from "../../platform/platform";
import { canUseFairplayMse } from "../../playback/player/drm/keySystems";
import type { ManifestUrls } from "../../playback/sync/damClient";
import type { DamMetadata, DrmConfig } from "../../realtime/events/files";
import type { WatchAnswer } from "../../realtime/events/streams";

/** The hardware PlayReady variant of a manifest path, and its ordinary form. */
const MANIFEST_VARIANT_PAIRS = [
  ["/enc/pr/stream.m3u8", "/enc/master.m3u8"],
  ["/enc/pr/manifest.m3u8", "/enc/manifest.m3u8"],
] as const;

export interface ManifestChoice {
  manifestUrls: ManifestUrls | undefined;
  usePreview: boolean;
  useFairplay: boolean;
  /** This browser needs the FairPlay manifest, which the service has not made yet. */
  fairplayPending: boolean;
}

const needsHardwarePlayReady = (config: DrmConfig | null | undefined) =>
  Boolean(config?.hardwareDrm && config.playready) && detectedHardwareKeySystem() === "playready";

/** Chooses the rendition of a file that this browser can play. */
export function selectManifestUrls(file: DamMetadata): ManifestChoice {
  const { drmConfig } = file;
  const previewUrl = hostCapabilities().playsPreviews && file.previewManifestUrl;
  const fairplayUrl = drmConfig?.fairplay && file.fairplayManifestUrl;
  const nativeFairplayUrl = !previewUrl && hasWebKitMediaKeys() && fairplayUrl;
  const url =
    previewUrl || nativeFairplayUrl || (needsHardwarePlayReady(drmConfig) && file.playreadyManifestUrl);
  return {
    manifestUrls: url ? { high: url, low: url } : (file.manifestUrls ?? undefined),
    usePreview: Boolean(previewUrl),
    useFairplay: Boolean(nativeFairplayUrl),
    fairplayPending: !previewUrl && !fairplayUrl && Boolean(drmConfig) && hasWebKitMediaKeys(),
  };
}

/** Takes the fresh URLs, but keeps the variant that is playing: changing it would restart the player. */
export function mergeManifestUrls(current: ManifestUrls, fresh: ManifestUrls): ManifestUrls {
  return { high: mergeUrl(current.high, fresh.high), low: mergeUrl(current.low, fresh.low) };
}

function mergeUrl(current: string, fresh: string): string {
  const ordinary = (url: string) =>
    MANIFEST_VARIANT_PAIRS.reduce((text, [from, to]) => text.replace(from, to), url);
  const playready = (url: string) =>
    MANIFEST_VARIANT_PAIRS.reduce((text, [to, from]) => text.replace(from, to), url);
  const path = (url: string) => ordinary(url).split("?")[0];
  if (path(current) !== path(fresh)) return fresh;
  return ordinary(current) === current ? ordinary(fresh) : playready(ordinary(fresh));
}

/** The media server's WebSocket URL ends in its region and IP address. */
export function parseMediaServer(wsUrl: string): { region: string; serverIp: string } {
  const [serverIp, region] = new URL(wsUrl).pathname.split("/").reverse();
  if (!serverIp) throw new Error("empty IP segment");
  if (!region) throw new Error("empty region segment");
  return { region, serverIp };
}

export function screenshareManifestUrl(
  { drmConfig, fairplayManifestUrl }: WatchAnswer,
  { region, serverIp, streamId }: { region: string; serverIp: string; streamId: string },
): string {
  const { origin } = window.location;
  if (drmConfig?.fairplay && fairplayManifestUrl && hasWebKitMediaKeys()) {
    return `${origin}${fairplayManifestUrl}?cookieCheck=1${canUseFairplayMse() ? "" : "&ll=0"}`;
  }
  const index = needsHardwarePlayReady(drmConfig) ? "pr-index.m3u8" : "index.m3u8";
  return `${origin}/mediamtx/${region}/${serverIp}/${drmConfig ? "drm-hls" : "hls"}/${streamId}/${index}?cookieCheck=1`;
}
