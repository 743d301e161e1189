import { apiClient } from "./client";
import type { IceServers } from "./types";

const CACHE_MS = 30 * 60_000;

let cached: { servers: IceServers; fetchedAt: number } | null = null;

export const iceServersApi = {
  async getServers(): Promise<IceServers> {
    if (cached && Date.now() - cached.fetchedAt < CACHE_MS) return cached.servers;
    const { data } = await apiClient.get<IceServers>("/ice-servers");
    cached = { servers: data, fetchedAt: Date.now() };
    return data;
  },
};
