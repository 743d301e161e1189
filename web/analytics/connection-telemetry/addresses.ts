export type AddressClass = "public" | "private" | "loopback" | "mdns" | "unknown";

/** An IPv4 address in none of these is public. */
const IPV4_SPECIAL_RANGES = [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.0.2.0/24",
  "192.88.99.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "198.51.100.0/24",
  "203.0.113.0/24",
  "224.0.0.0/4",
  "240.0.0.0/4",
].map((range) => {
  const [base = "", length] = range.split("/");
  const hostBits = 32 - Number(length);
  return { hostBits, prefix: (parseIpv4(base) ?? 0) >>> hostBits };
});

const DOTTED_QUAD = /^\d{1,3}(?:\.\d{1,3}){3}$/;

function parseIpv4(text: string): number | undefined {
  const parts = text.split(".");
  if (parts.length !== 4) return undefined;
  let value = 0;
  for (const part of parts) {
    if (!/^(?:0|[1-9]\d{0,2})$/.test(part) || Number(part) > 255) return undefined;
    value = value * 256 + Number(part);
  }
  return value;
}

function isSpecialIpv4(value: number): boolean {
  return IPV4_SPECIAL_RANGES.some(({ hostBits, prefix }) => value >>> hostBits === prefix);
}

function parseGroups(side: string): number[] | undefined {
  if (side === "") return [];
  const groups = side.split(":");
  return groups.every((group) => /^[0-9a-f]{1,4}$/i.test(group))
    ? groups.map((group) => Number.parseInt(group, 16))
    : undefined;
}

/** Eight 16-bit groups. */
function parseIpv6(text: string): number[] | undefined {
  let rest = text.split("%")[0] ?? "";
  if (rest.startsWith("[") && rest.endsWith("]")) rest = rest.slice(1, -1);
  if (!rest.includes(":")) return undefined;

  let embedded: number | undefined;
  const tail = rest.slice(rest.lastIndexOf(":") + 1);
  if (tail.includes(".")) {
    embedded = parseIpv4(tail);
    if (embedded === undefined) return undefined;
    rest = `${rest.slice(0, -tail.length)}0:0`;
  }

  const sides = rest.split("::");
  const left = parseGroups(sides[0] ?? "");
  const right = parseGroups(sides[1] ?? "");
  if (sides.length > 2 || !left || !right) return undefined;
  const missing = 8 - left.length - right.length;
  if (sides.length === 2 ? missing < 1 : missing !== 0) return undefined;
  const groups = [...left, ...new Array<number>(missing).fill(0), ...right];
  if (embedded !== undefined) groups.splice(6, 2, embedded >>> 16, embedded & 0xffff);
  return groups;
}

function isSpecialIpv6(groups: number[]): boolean {
  const [g1 = 0, g2 = 0, g3 = 0, g4 = 0, g5 = 0, g6 = 0, g7 = 0, g8 = 0] = groups;
  const isSpecialEmbedded = (high: number, low: number) => isSpecialIpv4(high * 0x10000 + low);
  const startsWithZeros = g1 === 0 && g2 === 0 && g3 === 0 && g4 === 0;

  if (startsWithZeros && g5 === 0 && g6 === 0) return true;
  if (startsWithZeros && g5 === 0 && g6 === 0xffff) return isSpecialEmbedded(g7, g8);
  if (startsWithZeros && g5 === 0xffff && g6 === 0) return true;
  if (g1 === 0x64 && g2 === 0xff9b) {
    if (g3 === 0 && g4 === 0 && g5 === 0 && g6 === 0) return isSpecialEmbedded(g7, g8);
    if (g3 === 1) return true;
  }
  if (g1 === 0x100 && g2 === 0 && g3 === 0 && g4 === 0) return true;
  if (g1 === 0x2001 && (g2 === 0 || g2 === 0xdb8)) return true;
  if (g1 === 0x2002) return isSpecialEmbedded(g2, g3);
  const [top7, top10, top8] = [g1 >>> 9, g1 >>> 6, g1 >>> 8];
  return top7 === 0xfc >>> 1 || top10 === 0xfe80 >>> 6 || top10 === 0xfec0 >>> 6 || top8 === 0xff;
}

function isPublic(address: string): boolean {
  if (address.includes(":")) {
    const groups = parseIpv6(address);
    return groups !== undefined && !isSpecialIpv6(groups);
  }
  const value = parseIpv4(address);
  return value !== undefined && !isSpecialIpv4(value);
}

export function addressClassOf(address: unknown): AddressClass {
  if (typeof address !== "string" || !address) return "unknown";
  const bare = address.replace(/^\[|\]$/g, "");
  if (/\.local$/i.test(bare)) return "mdns";
  if (bare === "::1" || bare.startsWith("127.")) return "loopback";
  if (!/^[0-9a-f:.]+$/i.test(bare)) return "unknown";
  return isPublic(bare) ? "public" : "private";
}

/** An address as it may be reported, or nothing when it is none. */
export function sanitizeAddress(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const address = value.trim().replace(/^\[/, "").replace(/\]$/, "").replace(/%.*$/s, "").toLowerCase();
  const isIpv6 = address.includes(":") && address.length <= 45 && /^[0-9a-f:.]+$/.test(address);
  return DOTTED_QUAD.test(address) || isIpv6 || /^[0-9a-f-]{36}\.local$/.test(address) ? address : undefined;
}

export function sanitizePort(value: unknown): number | undefined {
  const port = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof port === "number" && Number.isInteger(port) && port >= 0 && port <= 65_535 ? port : undefined;
}

export function isIpLiteral(host: string): boolean {
  return DOTTED_QUAD.test(host) || (host.includes(":") && /^\[?[0-9a-f:.]+\]?$/i.test(host));
}

export function isDnsName(host: string): boolean {
  return /^(?!-)[a-z0-9-]{1,63}(?<!-)(?:\.(?!-)[a-z0-9-]{1,63}(?<!-))*$/.test(host);
}

/** The host name of a URL; undefined for a bare IP address, which would reveal a location. */
export function hostOfUrl(url: unknown): string | undefined {
  if (typeof url !== "string" || !URL.canParse(url)) return undefined;
  const { hostname } = new URL(url);
  return hostname && !isIpLiteral(hostname) ? hostname : undefined;
}
