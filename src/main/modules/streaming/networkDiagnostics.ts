import { createSocket } from "node:dgram";
import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { networkInterfaces } from "node:os";
import type { NetworkDiagnostics, NetworkRoute } from "../../../shared/publishTelemetry";
import { withTimeout } from "../../../shared/withTimeout";

const PROBE_TIMEOUT_MS = 2_000;
const MAX_TURN_HOSTS = 4;
const DEFAULT_TURN_PORT = 3478;
/** "turn:" or "turns:", a host (in brackets for IPv6), a port. */
const TURN_ADDRESS = /^turns?:\/{0,2}(?:\[([0-9a-f:.]+)\]|([^:?/@]+))(?::(\d+))?/i;

export interface RouteTarget {
  target: NetworkRoute["target"];
  host: string;
  port: number;
}

export function janusTarget(janusUrl: string): RouteTarget | undefined {
  if (!URL.canParse(janusUrl)) return undefined;
  const { hostname, port, protocol } = new URL(janusUrl);
  const host = hostname.replace(/^\[|\]$/g, "");
  const defaultPort = protocol === "wss:" || protocol === "https:" ? 443 : 80;
  return host ? { target: "janus", host, port: Number(port) || defaultPort } : undefined;
}

/** The first address of a host decides its port. */
export function turnTargets(iceServers: unknown): RouteTarget[] {
  const targets = new Map<string, RouteTarget>();
  const servers = Array.isArray(iceServers) ? (iceServers as { urls?: unknown; url?: unknown }[]) : [];
  for (const address of servers.flatMap((server) => server?.urls ?? server?.url)) {
    // User information before an at sign would be a credential.
    if (typeof address !== "string" || address.includes("@")) continue;
    const [, bracketed, plain, port] = TURN_ADDRESS.exec(address.trim()) ?? [];
    const host = (bracketed ?? plain)?.toLowerCase();
    if (!host || targets.has(host)) continue;
    targets.set(host, { target: "turn", host, port: Number(port) || DEFAULT_TURN_PORT });
    if (targets.size === MAX_TURN_HOSTS) break;
  }
  return [...targets.values()];
}

/** The local address from which the system would send to the target. Sends nothing and never fails. */
export async function probeRoute(
  { target, host, port }: RouteTarget,
  timeoutMs = PROBE_TIMEOUT_MS,
): Promise<NetworkRoute> {
  const route: NetworkRoute = { target, host };
  try {
    const remoteAddress = isIP(host) ? host : (await withTimeout(lookup(host), timeoutMs, timedOut)).address;
    route.remoteAddress = remoteAddress;
    route.localAddress = await localAddressTowards(remoteAddress, port, timeoutMs);
  } catch (error) {
    const code = (error as { code?: unknown } | undefined)?.code;
    route.error = typeof code === "string" ? code : "error";
  }
  return route;
}

const timedOut = () => Object.assign(new Error("timeout"), { code: "timeout" });

async function localAddressTowards(address: string, port: number, timeoutMs: number): Promise<string> {
  const socket = createSocket(isIP(address) === 6 ? "udp6" : "udp4");
  socket.unref();
  try {
    // Connecting a datagram socket only makes the system choose the route.
    const connected = new Promise<void>((resolve, reject) => {
      socket.once("connect", resolve);
      // Only without a callback of its own does `connect` raise its failure as this event.
      socket.on("error", reject);
      socket.connect(port, address);
    });
    await withTimeout(connected, timeoutMs, timedOut);
    return socket.address().address;
  } finally {
    try {
      socket.close();
    } catch {
      // closed already
    }
  }
}

export function interfaceSnapshot(): NetworkDiagnostics["interfaces"] {
  try {
    return Object.fromEntries(
      Object.entries(networkInterfaces()).map(([name, addresses = []]) => [
        name,
        addresses.map(({ address, family, internal }) => ({ address, family, internal })),
      ]),
    );
  } catch {
    return {};
  }
}

/** One look at the computer's network paths, within about two time bounds of a probe. Never fails. */
export async function collectNetworkDiagnostics(request: {
  janusUrl: string;
  iceServers: unknown;
}): Promise<NetworkDiagnostics> {
  const startedAt = performance.now();
  const interfaces = interfaceSnapshot();
  const janus = janusTarget(request.janusUrl);
  const targets = [...(janus ? [janus] : []), ...turnTargets(request.iceServers)];
  const routes = await Promise.all(targets.map((target) => probeRoute(target)));
  return { interfaces, routes, collectMs: Math.round(performance.now() - startedAt) };
}
