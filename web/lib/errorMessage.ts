/** Returns the message of a caught value; for one that is not an `Error`, `fallback` or its text. */
export function errorMessage(error: unknown, fallback?: string): string {
  return error instanceof Error ? error.message : (fallback ?? String(error));
}
