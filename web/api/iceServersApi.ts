import { apiClient } from "./client";

export interface IceServers {
  stun: { urls: string | string[] }[];
  turn: { urls: string | string[]; username: string; credential: string }[];
}

/**
 * Most networks need neither a relay nor the accelerator: a slow response about them must not delay the
 * first frame.
 */
export const ROUTE_TIMEOUT_MS = 5_000;

const CACHE_MS = 30 * 60_000;

let cached: { servers: IceServers; fetchedAt: number } | null = null;

export const iceServersApi = {
  async getServers(): Promise<IceServers> {
    if (cached && Date.now() - cached.fetchedAt < CACHE_MS) return cached.servers;
    const { data } = await apiClient.get<IceServers>("/ice-servers", { timeout: ROUTE_TIMEOUT_MS });
    cached = { servers: data, fetchedAt: Date.now() };
    return data;
  },
};
