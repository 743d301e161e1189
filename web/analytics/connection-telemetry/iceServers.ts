/*
 * Reads STUN and TURN server URLs for two purposes. summarizeIceServers reduces a whole
 * configuration to flags, host names and transports, from which iceServerAnalyticsProps takes the
 * part without hosts. normalizeIceServerUrl gives a single URL one spelling, which serves as a key
 * for grouping errors. Both read the transport from the query in the same way.
 */
import { compactProps } from "../compactProps";
import { isDnsName, isIpLiteral, sanitizeAddress } from "./addresses";

export type IceServer = { urls?: string | readonly string[]; url?: string };

export type IceServerSummary = {
  stunConfigured: boolean;
  turnConfigured: boolean;
  turnHosts: string[];
  turnTransports: string[];
};

/**
 * Lets a user name through as part of the host, so that such a server still counts as configured;
 * the host is filtered afterwards.
 */
const SERVER_URL = /^(stuns?|turns?):\/{0,2}([^:?/]+)(?::\d+)?(?:\?(.*))?$/i;
/**
 * Stricter than SERVER_URL: "@" is excluded from the host, which refuses URLs with a user name,
 * and an IPv6 address must stand in brackets.
 */
const NORMAL_URL = /^(stuns?|turns?):\/{0,2}(\[[^[\]]+\]|[^:?/@[\]]+)(?::(\d{1,5}))?(?:\?(.*))?$/i;

/**
 * Matches only a whole parameter: "x=1&transport=TCP" gives "tcp", while "transport=tcpx" gives
 * undefined.
 */
function transportOfQuery(query: string | undefined): string | undefined {
  return /(?:^|&)transport=(udp|tcp)(?:&|$)/i.exec(query ?? "")?.[1]?.toLowerCase();
}

/** What help with connecting was configured, without its user names and credentials. */
export function summarizeIceServers(servers: readonly IceServer[] | null | undefined): IceServerSummary {
  const hosts = new Set<string>();
  const transports = new Set<string>();
  let stunConfigured = false;
  let turnConfigured = false;
  // `urls` may be one string or a list, and `url` is used only if it is absent. A server with
  // neither adds nothing.
  for (const url of (servers ?? []).flatMap((server) => server.urls ?? server.url ?? [])) {
    const [, scheme = "", host = "", query] = SERVER_URL.exec(url) ?? [];
    // A URL that doesn't match leaves the scheme at its default and is skipped.
    if (!scheme) continue;
    if (scheme.toLowerCase().startsWith("stun")) {
      stunConfigured = true;
      continue;
    }
    turnConfigured = true;
    if (!host.includes("@") && !isIpLiteral(host)) hosts.add(host.toLowerCase());
    // The turns scheme means TLS whatever the query says. A plain turn URL without a transport
    // counts as udp.
    transports.add(scheme.toLowerCase() === "turns" ? "tls" : (transportOfQuery(query) ?? "udp"));
  }
  return {
    stunConfigured,
    turnConfigured,
    turnHosts: [...hosts].sort(),
    turnTransports: [...transports].sort(),
  };
}

/**
 * Leaves out the host names and joins the sorted transports, for example "tcp,tls,udp", so equal
 * configurations give equal text.
 */
export function iceServerAnalyticsProps(servers: readonly IceServer[] | null | undefined): {
  iceStunConfigured?: boolean;
  iceTurnConfigured?: boolean;
  iceTurnTransports?: string;
} {
  const { stunConfigured, turnConfigured, turnTransports } = summarizeIceServers(servers);
  return compactProps({
    iceStunConfigured: stunConfigured,
    iceTurnConfigured: turnConfigured,
    iceTurnTransports: turnTransports.join(","),
  });
}

/** One spelling for each server, so that its errors can be counted together. */
export function normalizeIceServerUrl(url: unknown): string | undefined {
  const [, scheme = "", rawHost = "", port, query] =
    (typeof url === "string" && NORMAL_URL.exec(url.trim())) || [];
  // The brackets are removed for the address check and put back below for any host with a colon,
  // so "[FD00::1]" ends as "[fd00::1]".
  const host = rawHost.replace(/^\[|\]$/g, "").toLowerCase();
  if (!scheme || !(isDnsName(host) || sanitizeAddress(host))) return undefined;
  const transport = transportOfQuery(query);
  return [
    `${scheme.toLowerCase()}:`,
    host.includes(":") ? `[${host}]` : host,
    port ? `:${port}` : "",
    transport ? `?transport=${transport}` : "",
  ].join("");
}
