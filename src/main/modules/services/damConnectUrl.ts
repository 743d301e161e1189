/**
 * The page that connects a storage service, opened in the system browser. What it needs travels in the
 * fragment, which no server sees or logs; the ticket tells the service who connects.
 */
export function damConnectUrl(
  startUrl: string | undefined,
  damType: unknown,
  organizationId?: unknown,
  ticket?: unknown,
): string {
  if (!startUrl) throw new Error("No start address is configured");
  if (typeof damType !== "string") throw new TypeError("The storage type is not a text");
  const handOff = new URLSearchParams({ provider: damType.toLowerCase(), from: "desktop" });
  if (organizationId) handOff.set("organizationId", String(organizationId));
  if (ticket) handOff.set("t", String(ticket));
  const address = new URL("/auth/dam/connect", startUrl);
  address.hash = String(handOff);
  return address.href;
}
