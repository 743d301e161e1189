import { normalizeEmail } from "../../lib/normalizeEmail";

export const INVITE_EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
export const ADDRESS_SEPARATORS = /[,;\s]+/;

export const isValidEmail = (text: string) => INVITE_EMAIL_PATTERN.test(text.trim());

/** Adds the addresses of typed or pasted text to a list. One invalid address rejects the whole text. */
export function addAddresses(
  list: readonly string[],
  text: string,
): { list: string[] } | { invalid: string } {
  const added = text.split(ADDRESS_SEPARATORS).map(normalizeEmail).filter(Boolean);
  const invalid = added.find((address) => !isValidEmail(address));
  return invalid === undefined ? { list: [...new Set([...list, ...added])] } : { invalid };
}
