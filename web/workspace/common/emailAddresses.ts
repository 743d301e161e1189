import { normalizeEmail } from "../../lib/normalizeEmail";

export const INVITE_EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
export const ADDRESS_SEPARATORS = /[,;\s]+/;

export const isValidEmail = (text: string) => INVITE_EMAIL_PATTERN.test(text.trim());

const NAMED_ADDRESS = /([^<>;\r\n]*)<([^<>\s]+@[^<>\s]+)>/g;

/**
 * Takes the addresses out of what mail programs copy: "Anna Smith <anna@example.com>; ...". Before a comma there may be
 * another address, or the surname of "Smith, Anna".
 */
const withoutNames = (text: string) =>
  text.replace(NAMED_ADDRESS, (_all, before: string, address: string) =>
    [
      ...before
        .split(",")
        .slice(0, -1)
        .filter((part) => part.includes("@")),
      address,
      "",
    ].join(" "),
  );

/** Adds the addresses of typed or pasted text to a list. One invalid address rejects the whole text. */
export function addAddresses(
  list: readonly string[],
  text: string,
): { list: string[] } | { invalid: string } {
  const pieces = withoutNames(text).split(ADDRESS_SEPARATORS).map(normalizeEmail).filter(Boolean);
  const likeAddresses = pieces.filter((piece) => piece.includes("@"));
  // The cells of a table are copied with tabs between them, and its other columns hold names.
  const added = text.includes("\t") && likeAddresses.length > 0 ? likeAddresses : pieces;
  const invalid = added.find((address) => !isValidEmail(address));
  return invalid === undefined ? { list: [...new Set([...list, ...added])] } : { invalid };
}
