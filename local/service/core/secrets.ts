import { createHash, randomBytes, randomInt, timingSafeEqual } from "node:crypto";

export const newToken = () => randomBytes(24).toString("base64url");
export const newId = (kind: string) => `${kind}_${randomBytes(8).toString("hex")}`;
export const newDigits = (count: number) => String(randomInt(10 ** count)).padStart(count, "0");

/** Files keep only this of a token, so that a copied data folder signs nobody in. */
export const fingerprint = (token: string) => createHash("sha256").update(token).digest("hex");

export function isSameSecret(expected: string, given = ""): boolean {
  const [one, other] = [Buffer.from(expected), Buffer.from(given)];
  return one.length === other.length && timingSafeEqual(one, other);
}
