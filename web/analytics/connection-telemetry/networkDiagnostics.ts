/*
 * Reduces an untyped network snapshot to bounded lists of interfaces and routes, and builds the
 * lookup that maps an address to its interface name. Interfaces are reduced first, because the
 * routes get their interface names from the result. The lookup is also exported for naming the
 * interfaces of ICE candidates. Entries of the wrong shape are dropped one by one, so a bad one
 * doesn't cost the rest.
 */
import { isDnsName, sanitizeAddress } from "./addresses";
import { type InterfaceLookup, sanitizeInterfaceName } from "./candidates";

const MAX_INTERFACES = 12;
const MAX_INTERFACE_ADDRESSES = 4;
const MAX_ROUTES = 6;

export type ReducedInterface = { name: string; addresses: string[] };
export type ReducedRoute = {
  target: "janus" | "turn";
  host?: string;
  remoteAddress?: string;
  localAddress?: string;
  interface?: string;
  error?: string;
};
export type ReducedNetwork = { interfaces: ReducedInterface[]; routes: ReducedRoute[]; collectMs?: number };

type RawFields = Record<string, unknown>;

/**
 * Arrays pass as well, so code that needs a list checks with Array.isArray itself.
 */
function isRecord(value: unknown): value is RawFields {
  return typeof value === "object" && value !== null;
}

/** The interface name that the engine gave for the exact socket wins over the one found by address. */
export function interfaceLookup(
  interfaces: readonly ReducedInterface[] = [],
  nativeInterfaces?: ReadonlyMap<string, string>,
): InterfaceLookup {
  // If two interfaces hold the same address, the later one in the list gives the name.
  const byAddress = new Map(
    interfaces.flatMap(({ name, addresses }) => addresses.map((address) => [address, name] as const)),
  );
  // Tries the exact socket, then the address, then the related address. The last step helps with a
  // reflexive candidate: its public address is on no local interface, but the address it came from
  // is. Without a port the exact step is skipped.
  return ({ address, port, relatedAddress }) =>
    (address && port !== undefined ? nativeInterfaces?.get(`${address}:${port}`) : undefined) ??
    byAddress.get(address ?? "") ??
    byAddress.get(relatedAddress ?? "");
}

/**
 * Drops internal entries and addresses that say nothing about the route out: ".local" names and
 * those starting with "fe80:".
 */
function reduceAddresses(entries: readonly unknown[]): string[] {
  const addresses = entries
    .filter((entry) => isRecord(entry) && !entry.internal)
    .map((entry) => sanitizeAddress((entry as RawFields).address))
    .filter((address) => address !== undefined)
    .filter((address) => !address.endsWith(".local") && !address.startsWith("fe80:"));
  const isIpv6 = (address: string) => address.includes(":");
  // IPv4 addresses go first, so that a long list of IPv6 addresses can't push them past the limit.
  // Within each kind the order stays.
  return [...addresses.filter((address) => !isIpv6(address)), ...addresses.filter(isIpv6)].slice(
    0,
    MAX_INTERFACE_ADDRESSES,
  );
}

function reduceInterfaces(raw: unknown): ReducedInterface[] {
  const interfaces: ReducedInterface[] = [];
  for (const [rawName, entries] of Object.entries(isRecord(raw) ? raw : {})) {
    // Only kept interfaces count towards the limit, so empty or malformed ones take no place.
    if (interfaces.length === MAX_INTERFACES) break;
    const name = sanitizeInterfaceName(rawName);
    if (!name || !Array.isArray(entries)) continue;
    const addresses = reduceAddresses(entries);
    if (addresses.length > 0) interfaces.push({ name, addresses });
  }
  return interfaces;
}

/**
 * Returns undefined for targets other than "janus" and "turn"; every other field is optional and
 * is left out if it doesn't pass its check.
 */
function reduceRoute(route: RawFields, lookup: InterfaceLookup): ReducedRoute | undefined {
  const { target } = route;
  if (target !== "janus" && target !== "turn") return undefined;
  const name = typeof route.host === "string" ? route.host.toLowerCase() : "";
  // The host may be an address or a DNS name; text that is neither is left out, but the route
  // itself stays.
  const host = sanitizeAddress(name) ?? (isDnsName(name) ? name : undefined);
  const remoteAddress = sanitizeAddress(route.remoteAddress);
  const localAddress = sanitizeAddress(route.localAddress);
  // No port is given, so the name comes from the reduced interfaces alone. An address cut from
  // those lists gets no name.
  const interfaceName = localAddress && lookup({ address: localAddress });
  // Accepts only a single code-like word such as "ETIMEDOUT", which keeps free text with unknown
  // content out of the report.
  const error =
    typeof route.error === "string" && /^[\w-]{1,32}$/.test(route.error) ? route.error : undefined;
  return {
    target,
    ...(host && { host }),
    ...(remoteAddress && { remoteAddress }),
    ...(localAddress && { localAddress }),
    ...(interfaceName && { interface: interfaceName }),
    ...(error && { error }),
  };
}

/** Bounds and cleans what the desktop process found out about the computer's network. */
export function reduceNetworkDiagnostics(raw: unknown): ReducedNetwork | undefined {
  if (!isRecord(raw)) return undefined;
  const interfaces = reduceInterfaces(raw.interfaces);
  const lookup = interfaceLookup(interfaces);
  // The limit applies after filtering, so unusable routes don't use up the six places.
  const routes = (Array.isArray(raw.routes) ? raw.routes : [])
    .map((route: unknown) => (isRecord(route) ? reduceRoute(route, lookup) : undefined))
    .filter((route) => route !== undefined)
    .slice(0, MAX_ROUTES);
  const { collectMs } = raw;
  // A negative or non-finite duration is left out; 12.6 is reported as 13.
  const isDuration = typeof collectMs === "number" && Number.isFinite(collectMs) && collectMs >= 0;
  return { interfaces, routes, ...(isDuration && { collectMs: Math.round(collectMs) }) };
}
