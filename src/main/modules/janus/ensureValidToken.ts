import { createLogger } from "../core/logging";

const log = createLogger("JanusHelper");

export const TOKEN_EXPIRY_THRESHOLD_SECONDS = 300;

interface TokenOptions {
  fetchToken(): Promise<string>;
  onTokenRefreshed?(token: string): void;
}

/** The first field of a token is its expiry in whole seconds since the epoch. */
function expiryOf(token: string): number {
  return Number.parseInt(token.split(",")[0] ?? "", 10) || 0;
}

/** Returns the token while it is valid for long enough, else a new one; undefined on failure. Never rejects. */
export async function ensureValidToken(
  oldToken: string | undefined,
  { fetchToken, onTokenRefreshed }: TokenOptions,
): Promise<string | undefined> {
  const now = Math.floor(Date.now() / 1000);
  if (oldToken && expiryOf(oldToken) - now > TOKEN_EXPIRY_THRESHOLD_SECONDS) return oldToken;
  try {
    const token = await fetchToken();
    onTokenRefreshed?.(token);
    return token;
  } catch (error) {
    log.error("Failed to ensure valid token:", error);
    return undefined;
  }
}
