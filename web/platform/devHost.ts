import { settings } from "./settings";

const TUNNEL_DOMAINS = settings.devTunnelDomains.split(",").filter(Boolean);

/** A page served from a developer's machine: no relay of the service, no certificate to count on. */
export function isDevHost({ hostname, port }: { hostname: string; port: string } = window.location): boolean {
  return (
    hostname === "localhost" ||
    hostname === "127.0.0.1" ||
    TUNNEL_DOMAINS.some((domain) => hostname.endsWith(domain)) ||
    port === "3000" ||
    port === "3001"
  );
}
