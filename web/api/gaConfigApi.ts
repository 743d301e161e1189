import { apiClient } from "./client";
import { ROUTE_TIMEOUT_MS } from "./iceServersApi";

export interface GaConfig {
  /** The anycast address of the gateway's accelerated route, or null when there is none. */
  gaAnycastIp: string | null;
}

let config: Promise<GaConfig> | null = null;

async function fetchGaConfig(): Promise<GaConfig> {
  try {
    const { data } = await apiClient.get<{ gaAnycastIp?: unknown }>("/janus/ga-config", {
      timeout: ROUTE_TIMEOUT_MS,
    });
    const address = typeof data?.gaAnycastIp === "string" ? data.gaAnycastIp.trim() : "";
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
