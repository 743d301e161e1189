import { createHmac, randomBytes } from "node:crypto";

export const newSecret = () => randomBytes(24).toString("hex");

/** The gateway checks the signature itself, so a token needs no registration. Its first field is the expiry. */
export function signGatewayToken(secret: string, lifetimeSeconds: number, now = Date.now()): string {
  const content = `${Math.floor(now / 1000) + lifetimeSeconds},janus,janus.plugin.videoroom`;
  return `${content}:${createHmac("sha1", secret).update(content).digest("base64")}`;
}
