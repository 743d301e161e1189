import { gaConfigApi } from "../api/gaConfigApi";
import { iceServersApi } from "../api/iceServersApi";
import { isDevHost } from "../platform/devHost";
import { settings } from "../platform/settings";
import { isGaFilterEnabled } from "./iceCandidateFilter";

/** An entry without a URL makes every new peer connection throw, so unset settings give no entry. */
export function fallbackIceServers(): RTCIceServer[] {
  return settings.publicStunUrl ? [{ urls: [settings.publicStunUrl] }] : [];
}

function developmentIceServers(): RTCIceServer[] {
  const { devTurnHost: host, devTurnUsername: username, devTurnPassword: credential } = settings;
  const relay = {
    urls: [`turns:${host}:5349?transport=tcp`, `turn:${host}:3478?transport=udp`],
    username,
    credential,
  };
  return host ? [...fallbackIceServers(), relay] : fallbackIceServers();
}

/** The service's list: STUN servers first, then TURN relays. */
export async function fetchServiceIceServers(): Promise<RTCIceServer[]> {
  const { stun, turn } = await iceServersApi.getServers();
  return [
    ...stun.map(({ urls }) => ({ urls })),
    ...turn.map(({ urls, username, credential }) => ({ urls, username, credential })),
  ];
}

export async function getIceServers(): Promise<RTCIceServer[]> {
  if (isDevHost()) return developmentIceServers();
  try {
    return await fetchServiceIceServers();
  } catch (error) {
    console.warn("[ICE Servers] Failed to fetch from API, using fallback:", error);
    return fallbackIceServers();
  }
}

/** Through the accelerator a publisher is reached by host candidates alone. */
export async function publishIceServers(): Promise<RTCIceServer[]> {
  const { gaAnycastIp } = await gaConfigApi.getGaConfig();
  return gaAnycastIp && isGaFilterEnabled() ? [] : getIceServers();
}
