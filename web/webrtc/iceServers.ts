import { gaConfigApi } from "../api/gaConfigApi";
import { iceServersApi } from "../api/iceServersApi";
import { isDevHost } from "../platform/devHost";
import { isGaFilterEnabled } from "./iceCandidateFilter";

const PUBLIC_STUN_URL: string = import.meta.env.VITE_PUBLIC_STUN_URL ?? "";
const DEV_TURN_HOST: string = import.meta.env.VITE_DEV_TURN_HOST ?? "";
const DEV_TURN_USERNAME: string = import.meta.env.VITE_DEV_TURN_USERNAME ?? "";
const DEV_TURN_PASSWORD: string = import.meta.env.VITE_DEV_TURN_PASSWORD ?? "";

/** An entry without a URL makes every new peer connection throw, so unset settings give no entry. */
export function fallbackIceServers(): RTCIceServer[] {
  return PUBLIC_STUN_URL ? [{ urls: [PUBLIC_STUN_URL] }] : [];
}

function developmentIceServers(): RTCIceServer[] {
  const relay = {
    urls: [`turns:${DEV_TURN_HOST}:5349?transport=tcp`, `turn:${DEV_TURN_HOST}:3478?transport=udp`],
    username: DEV_TURN_USERNAME,
    credential: DEV_TURN_PASSWORD,
  };
  return DEV_TURN_HOST ? [...fallbackIceServers(), relay] : fallbackIceServers();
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
