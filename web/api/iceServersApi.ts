import { getJson } from "./jsonRequests";
import { given, listOf, record } from "./readJson";

export interface IceServers {
  stun: { urls: string | string[] }[];
  turn: { urls: string | string[]; username: string; credential: string }[];
}

/**
 * Most networks need neither a relay nor the accelerator: a slow response about them must not delay the
 * first frame.
 */
export const ROUTE_TIMEOUT_MS = 5_000;

/** An entry without a URL makes every new peer connection throw. */
const readServers = record<IceServers>({
  stun: listOf(record<IceServers["stun"][number]>({ urls: given })),
  turn: listOf(record<IceServers["turn"][number]>({ urls: given })),
});

const CACHE_MS = 30 * 60_000;

let cached: { servers: IceServers; fetchedAt: number } | null = null;

export const iceServersApi = {
  async getServers(): Promise<IceServers> {
    if (cached && Date.now() - cached.fetchedAt < CACHE_MS) return cached.servers;
    const servers = await getJson("/ice-servers", readServers, { timeout: ROUTE_TIMEOUT_MS });
    cached = { servers, fetchedAt: Date.now() };
    return servers;
  },
};
