/** A link as it may stand in the log: its query and fragment carry sign-in codes and session ids. */
export function withoutSecrets(text: unknown): string {
  return String(text).replace(/[?#].*$/s, "");
}
