import { damApi } from "../../api/damApi";
import { isUnauthorizedError } from "../../api/errors";
import type { StorageProvider } from "../../stores/vocabulary";
import { damSessionActions } from "../../streaming/store/damSessions";

/** Calls a provider; when its token has ended, once more with a new one. Iconik's tokens don't end. */
export async function withDamTokenRefresh<Value>(
  provider: StorageProvider,
  call: () => Promise<Value>,
  setTokenExpiry = damSessionActions.setTokenExpiry,
): Promise<Value> {
  try {
    return await call();
  } catch (error) {
    if (provider === "iconik" || !isUnauthorizedError(error)) throw error;
    const refreshed = await damApi.refreshToken(provider).catch(() => null);
    if (!refreshed?.success) throw error;
    setTokenExpiry(provider, refreshed.expiresAt);
    return call();
  }
}
