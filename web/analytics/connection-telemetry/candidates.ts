/*
 * Brings ICE candidates from two sources, candidate lines and stats entries, into common shapes. A
 * summary holds only the class of the address and feeds countCandidates; an endpoint or detail
 * holds the sanitized address, port and interface. Names are compared in lower case, and those
 * outside the known sets become "unknown" or are left out. Details can then pass through
 * inheritInterfaces, which fills in missing interface names, and dedupeCandidateDetails, which
 * bounds the list. The functions return new objects and leave their input unchanged.
 */
import type { StatsEntry } from "../statsReport";
import { type AddressClass, addressClassOf, sanitizeAddress, sanitizePort } from "./addresses";

const MAX_LOCAL_CANDIDATES = 16;
const MAX_INTERFACE_NAME = 32;

/**
 * One list serves both as the NetworkType type and as the check at run time, so a new network type
 * needs adding only here.
 */
const NETWORK_TYPES = [
  "ethernet",
  "wifi",
  "wimax",
  "cellular",
  "vpn",
  "bluetooth",
  "loopback",
  "unknown",
] as const;
export type NetworkType = (typeof NETWORK_TYPES)[number];
export type CandidateType = "host" | "srflx" | "prflx" | "relay" | "unknown";
export type Transport = "udp" | "tcp" | "unknown";
export type RelayProtocol = "udp" | "tcp" | "tls";

/**
 * Carries the class of the address in place of the address itself. `protocol` is free text here,
 * unlike in CandidateEndpoint.
 */
export type CandidateSummary = {
  type: CandidateType;
  protocol: string;
  addressClass: AddressClass;
  relayProtocol?: string;
  networkType?: NetworkType;
};

/**
 * `total` includes candidates of unknown type or protocol, which have no counter of their own in
 * byType or byProtocol, so those two can add up to less.
 */
export type CandidateCounts = {
  total: number;
  byType: Record<Exclude<CandidateType, "unknown">, number>;
  byProtocol: Record<RelayProtocol, number>;
  byNetworkType: Partial<Record<NetworkType, number>>;
  hostAddressClasses: Record<AddressClass, number>;
};

export type CandidateEndpoint = {
  type: CandidateType;
  protocol: Transport;
  address?: string;
  port?: number;
  relayProtocol?: RelayProtocol;
  interface?: string;
};

export type CandidateDetail = CandidateEndpoint & {
  relatedAddress?: string;
  relatedPort?: number;
  networkType?: NetworkType;
  vpn?: boolean;
};

/** Names the computer's interface that an address belongs to. */
export type InterfaceLookup = (endpoint: {
  address?: string;
  port?: number;
  relatedAddress?: string;
}) => string | undefined;

/**
 * Several spellings lead to one type: "local" counts as host and "stun" as srflx. Keys must be in
 * lower case, because candidateTypeOf lower-cases the value before looking it up.
 */
const TYPE_ALIASES: Record<string, CandidateType | undefined> = {
  host: "host",
  local: "host",
  srflx: "srflx",
  stun: "srflx",
  prflx: "prflx",
  "peer-reflexive": "prflx",
  relay: "relay",
};

function lowerCase(value: unknown): string {
  return typeof value === "string" ? value.toLowerCase() : "";
}

/**
 * The own-property check matters for names such as "constructor", which a plain lookup would find
 * on the object's prototype and return as a function.
 */
export function candidateTypeOf(value: unknown): CandidateType {
  const name = lowerCase(value);
  return (Object.hasOwn(TYPE_ALIASES, name) && TYPE_ALIASES[name]) || "unknown";
}

function transportOf(value: unknown): Transport {
  const name = lowerCase(value);
  return name === "udp" || name === "tcp" ? name : "unknown";
}

/**
 * Gives undefined rather than "unknown", so that a candidate without a relay has no such field at
 * all.
 */
function relayProtocolOf(value: unknown): RelayProtocol | undefined {
  const name = lowerCase(value);
  return name === "udp" || name === "tcp" || name === "tls" ? name : undefined;
}

function networkTypeOf(value: string): NetworkType {
  return NETWORK_TYPES.find((type) => type === value.toLowerCase()) ?? "unknown";
}

/**
 * Replaces characters outside the allowed set by underscores, so "eth0:1" becomes "eth0_1", then
 * trims and cuts to 32 characters. A name with nothing left gives undefined.
 */
export function sanitizeInterfaceName(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const name = value.replace(/[^A-Za-z0-9 ._()#+-]/g, "_").trim();
  return name.slice(0, MAX_INTERFACE_NAME) || undefined;
}

/** Leaves out fields without a value, so that reports stay small. */
function defined<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}

/** Foundation, component, transport, priority, address, port, "typ", type, then pairs of name and value. */
function candidateFields(line: string): string[] | undefined {
  const fields = line
    .trim()
    .replace(/^a=/, "")
    .replace(/^candidate:/, "")
    .split(/\s+/);
  // The fields are read by position, so "typ" must be exactly the seventh; a line with a part
  // missing or added before it is refused as a whole.
  return fields.length >= 8 && fields[6] === "typ" ? fields : undefined;
}

/**
 * The address in the line is used only to find its class and isn't returned.
 */
export function parseCandidateSummary(line: string): CandidateSummary | undefined {
  const fields = candidateFields(line);
  return (
    fields && {
      type: candidateTypeOf(fields[7]),
      protocol: lowerCase(fields[2]),
      addressClass: addressClassOf(fields[4]),
    }
  );
}

/**
 * Accepts the address under either `address` or `ip`. Absent relay and network fields are left
 * out; an unlisted network type becomes "unknown".
 */
export function summarizeStatsCandidate(entry: StatsEntry): CandidateSummary {
  const { relayProtocol, networkType } = entry;
  return defined({
    type: candidateTypeOf(entry.candidateType),
    protocol: lowerCase(entry.protocol) || "unknown",
    addressClass: addressClassOf(entry.address ?? entry.ip),
    relayProtocol: typeof relayProtocol === "string" ? relayProtocol.toLowerCase() : undefined,
    networkType: typeof networkType === "string" ? networkTypeOf(networkType) : undefined,
  });
}

/**
 * The relay protocol and interface name aren't taken from the line, so the caller supplies them.
 * Returns undefined for a line that candidateFields refuses.
 */
export function parseCandidateDetail(
  line: string,
  relayProtocol?: unknown,
  interfaceName?: unknown,
): CandidateDetail | undefined {
  const fields = candidateFields(line);
  if (!fields) return undefined;
  const valueAfter = (name: string) => {
    // The search skips the first field, the foundation, because that is a freely chosen token and
    // could equal the name sought.
    const at = fields.indexOf(name, 1);
    return at < 0 ? undefined : fields[at + 1];
  };
  // The related port is kept only together with a usable related address, since inheritInterfaces
  // looks the two up as one key.
  const relatedAddress = sanitizeAddress(valueAfter("raddr"));
  return defined({
    type: candidateTypeOf(fields[7]),
    protocol: transportOf(fields[2]),
    address: sanitizeAddress(fields[4]),
    port: sanitizePort(fields[5]),
    relayProtocol: relayProtocolOf(relayProtocol),
    interface: sanitizeInterfaceName(interfaceName),
    relatedAddress,
    relatedPort: relatedAddress ? sanitizePort(valueAfter("rport")) : undefined,
  });
}

/** One end of a candidate pair; the far end has no interface of this computer. */
export function describeStatsEndpoint(
  entry: StatsEntry | undefined,
  lookup?: InterfaceLookup,
): CandidateEndpoint {
  // A pair may name a candidate that the report doesn't hold; it still gets an endpoint, with both
  // required fields unknown.
  if (!entry) return { type: "unknown", protocol: "unknown" };
  // The lookup below receives sanitized values, the form in which interfaceLookup stores its
  // addresses.
  const address = sanitizeAddress(entry.address ?? entry.ip);
  const port = sanitizePort(entry.port);
  return defined({
    type: candidateTypeOf(entry.candidateType),
    protocol: transportOf(entry.protocol),
    address,
    port,
    relayProtocol: relayProtocolOf(entry.relayProtocol),
    interface: lookup?.({ address, port, relatedAddress: sanitizeAddress(entry.relatedAddress) }),
  });
}

/**
 * Adds to the endpoint what is known only about a local candidate. A `vpn` of false is kept, as it
 * differs from not knowing.
 */
export function describeStatsCandidate(entry: StatsEntry, lookup: InterfaceLookup): CandidateDetail {
  const relatedAddress = sanitizeAddress(entry.relatedAddress);
  return defined({
    ...describeStatsEndpoint(entry, lookup),
    networkType: typeof entry.networkType === "string" ? networkTypeOf(entry.networkType) : undefined,
    vpn: typeof entry.vpn === "boolean" ? entry.vpn : undefined,
    relatedAddress,
    relatedPort: relatedAddress ? sanitizePort(entry.relatedPort) : undefined,
  });
}

/**
 * A reflexive candidate lies on the interface of the address it came from. The second pass lets a relay
 * candidate inherit through its reflexive one.
 */
export function inheritInterfaces(details: readonly CandidateDetail[]): CandidateDetail[] {
  let result = [...details];
  for (let pass = 0; pass < 2; pass += 1) {
    // Built anew in each pass, so that the second sees the names filled in by the first. Reusing
    // the first map would leave a relay candidate without an interface.
    const known = new Map<string, string>();
    // The port is part of the key: candidates behind one public address share it and can be told
    // apart only by port.
    for (const { interface: name, address, port } of result) {
      if (name && address) known.set(`${address}:${port ?? ""}`, name);
    }
    result = result.map((detail) => {
      // A name that is already present is never overwritten.
      if (detail.interface || !detail.relatedAddress) return detail;
      const inherited = known.get(`${detail.relatedAddress}:${detail.relatedPort ?? ""}`);
      return inherited ? { ...detail, interface: inherited } : detail;
    });
  }
  return result;
}

/**
 * Keeps the first of equal candidates, in their given order, and ignores new ones once `max` are
 * held.
 */
export function dedupeCandidateDetails(
  details: readonly CandidateDetail[],
  max = MAX_LOCAL_CANDIDATES,
): CandidateDetail[] {
  const distinct = new Map<string, CandidateDetail>();
  for (const detail of details) {
    const { type, protocol, relayProtocol = "", address = "", port = "" } = detail;
    // Interface, network type and related address aren't in the key, so candidates that differ
    // only in those are merged.
    const key = [type, protocol, relayProtocol, address, port].join("|");
    if (distinct.size < max && !distinct.has(key)) distinct.set(key, detail);
  }
  return [...distinct.values()];
}

export function countCandidates(summaries: readonly CandidateSummary[]): CandidateCounts {
  const counts: CandidateCounts = {
    total: summaries.length,
    byType: { host: 0, srflx: 0, prflx: 0, relay: 0 },
    byProtocol: { udp: 0, tcp: 0, tls: 0 },
    byNetworkType: {},
    hostAddressClasses: { public: 0, private: 0, loopback: 0, mdns: 0, unknown: 0 },
  };
  for (const { type, protocol, addressClass, relayProtocol, networkType = "unknown" } of summaries) {
    if (type !== "unknown") counts.byType[type] += 1;
    // For a relay the transport to the relay counts, and its own protocol only if that is missing.
    // A relay with protocol udp and relayProtocol tls adds 1 to tls and nothing to udp. A name
    // other than udp, tcp or tls isn't counted here.
    const transport = relayProtocolOf((type === "relay" && relayProtocol) || protocol);
    if (transport) counts.byProtocol[transport] += 1;
    // Counters are created on first use, so network types that didn't occur are absent rather than
    // 0.
    counts.byNetworkType[networkType] = (counts.byNetworkType[networkType] ?? 0) + 1;
    if (type === "host") counts.hostAddressClasses[addressClass] += 1;
  }
  return counts;
}
