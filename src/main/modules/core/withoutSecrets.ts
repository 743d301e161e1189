/** A link as it may stand in the log: its query and fragment carry sign-in codes and session ids. */
export function withoutSecrets(text: unknown): string {
  return String(text).replace(/[?#].*$/s, "");
}

const QUERY_OF_URL = /(\b[a-z][a-z+.-]*:\/\/[^\s?#"'<>]*)[?#][^\s"'<>]*/gi;

/** The same for every URL in a longer text. */
export const withoutUrlSecrets = (text: string): string => text.replace(QUERY_OF_URL, "$1");
