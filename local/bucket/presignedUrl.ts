import { createHmac } from "node:crypto";
import { isSameSecret } from "../service/core/secrets";

/** Permission to PUT one object. */
export interface PutGrant {
  /** The object's path below the bucket's root, separated by "/". */
  key: string;
  contentType: string;
  expiresAtMs: number;
  /** Larger bodies are refused with 413. */
  maxBytes?: number;
}

function signatureOf(secret: string, { key, contentType, expiresAtMs, maxBytes }: PutGrant): string {
  const signed = JSON.stringify(["PUT", key, contentType, expiresAtMs, maxBytes ?? null]);
  return createHmac("sha256", secret).update(signed).digest("hex");
}

export function presignPut(origin: string, secret: string, grant: PutGrant): string {
  const query = new URLSearchParams({
    Expires: String(grant.expiresAtMs),
    ...(grant.maxBytes !== undefined && { MaxBytes: String(grant.maxBytes) }),
    Signature: signatureOf(secret, grant),
  });
  return `${origin}/${grant.key.split("/").map(encodeURIComponent).join("/")}?${query}`;
}

/** Returns the grant that a request carries, or undefined when its signature doesn't cover the request. */
export function verifyPut(
  secret: string,
  { key, query, contentType }: { key: string; query: URLSearchParams; contentType: string },
): PutGrant | undefined {
  const grant = {
    key,
    contentType,
    expiresAtMs: Number(query.get("Expires")),
    ...(query.has("MaxBytes") && { maxBytes: Number(query.get("MaxBytes")) }),
  };
  return isSameSecret(signatureOf(secret, grant), query.get("Signature") ?? "") ? grant : undefined;
}
