import { DamType } from "../../../stores/vocabulary";

export const LICENSE_REFUSED_TEXT = "This protected video could not be licensed for this device.";
export const LICENSE_FAILED_TEXT =
  "The protected video could not be unlocked. Check your connection and try again.";

/** A proxy may wait for minutes for a license server that doesn't respond. */
export const LICENSE_TIMEOUT_MS = 20_000;

/** What the viewer watches; the license proxy grants a key only for that. */
export interface DrmLicenseBinding {
  meetingId?: string;
  roomId?: string;
  streamId?: string;
  kid?: string;
}

export function licenseBindingFor(source: {
  damType?: string;
  assetId?: string;
  roomId?: string;
  meetingId?: string;
}): DrmLicenseBinding {
  const { damType, assetId, roomId, meetingId } = source;
  return damType === DamType.MEDIAMTX ? { meetingId, streamId: assetId } : { meetingId, roomId };
}

/** The page never contacts a license server itself: the service's proxy is told which one to ask. */
export function buildDrmLicenseUrl(upstreamUrl: string, binding: DrmLicenseBinding = {}): string {
  const { meetingId, streamId, roomId, kid } = binding;
  const params = { url: upstreamUrl, meeting: meetingId, stream: streamId, room: !streamId && roomId, kid };
  const query = Object.entries(params).flatMap(([name, value]) =>
    value ? [`${name}=${encodeURIComponent(value)}`] : [],
  );
  return `/api/v1/drm/license?${query.join("&")}`;
}

export const licenseUrlWithKid = (
  system: { licenseUrl: string },
  binding: DrmLicenseBinding,
  kid: string | undefined,
): string => buildDrmLicenseUrl(system.licenseUrl, { ...binding, kid });

/** Defeats caches, so that a renewed certificate is picked up. */
export const uncachedCertificateUrl = (url: string): string =>
  `${url}${url.includes("?") ? "&" : "?"}_v=${Date.now()}`;

// ---- FairPlay key ids, each as 32 lower-case hex digits

const SKD = "skd://";

export function keyIdFromSkdUri(text: string): string | undefined {
  const rest = text.includes(SKD) ? text.slice(text.indexOf(SKD) + SKD.length) : text;
  const id = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|[\da-f]{32}/i.exec(rest)?.[0];
  return id?.replaceAll("-", "").toLowerCase();
}

/** Prefers the digits after the colon of "skd://<content id>:<key id>". */
export function keyIdFromKeyUri(uri: string): string | undefined {
  return /skd:\/\/[^:]*:([\da-f]{32})(?![\da-f])/i.exec(uri)?.[1]?.toLowerCase() ?? keyIdFromSkdUri(uri);
}

export function keyIdToHex(keyId: Uint8Array | null | undefined): string | undefined {
  if (keyId?.length !== 16) return undefined;
  return Array.from(keyId, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

export const keyIdOfDecryptData = ({
  keyId,
  uri,
}: {
  keyId?: Uint8Array | null;
  uri: string;
}): string | undefined => keyIdToHex(keyId) ?? keyIdFromSkdUri(uri);
