import { ROUTE_TIMEOUT_MS } from "./iceServersApi";
import { getJson } from "./jsonRequests";
import { record } from "./readJson";

export interface GaConfig {
  /** The anycast address of the gateway's accelerated route, or null when there is none. */
  gaAnycastIp: string | null;
}

let config: Promise<GaConfig> | null = null;

async function fetchGaConfig(): Promise<GaConfig> {
  try {
    const read = record<{ gaAnycastIp?: unknown }>();
    const { gaAnycastIp } = await getJson("/janus/ga-config", read, { timeout: ROUTE_TIMEOUT_MS });
    const address = typeof gaAnycastIp === "string" ? gaAnycastIp.trim() : "";
    return { gaAnycastIp: address || null };
  } catch {
    return { gaAnycastIp: null };
  }
}

export const gaConfigApi = {
  /**
   * Never rejects. The result is cached for the page's lifetime, so that all its connections take one route.
   */
  getGaConfig(): Promise<GaConfig> {
    config ??= fetchGaConfig();
    return config;
  },
};
