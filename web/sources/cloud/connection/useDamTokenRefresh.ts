import { useEffect } from "react";
import { useAtomValue } from "../../../stores/sharedStore";
import type { StorageProvider } from "../../../stores/vocabulary";
import { damAuthFailedAtomFamily, damTokenExpiryAtomFamily } from "../../../streaming/store/damSessions";
import { refreshProviderToken } from "./providerConnection";

const DAM_TOKEN_REFRESH_INTERVAL_MS = 300_000;
/** A token that ends within this time is refreshed. */
const DAM_TOKEN_REFRESH_WINDOW_MS = 300_000;

/** Keeps the provider's token good while a panel is open. */
export function useDamTokenRefresh(damType: StorageProvider): void {
  const expiresAt = useAtomValue(damTokenExpiryAtomFamily(damType));
  const isPaused = useAtomValue(damAuthFailedAtomFamily(damType));
  useEffect(
    () => (isPaused ? undefined : keepTokenFresh(damType, expiresAt)),
    [damType, expiresAt, isPaused],
  );
}

/** Returns the function that ends it. A new expiry needs a new call. */
export function keepTokenFresh(damType: StorageProvider, expiresAt: number | null): (() => void) | undefined {
  if (!expiresAt || expiresAt <= Date.now()) return undefined;
  let isRefreshing = false;
  const check = async () => {
    const restMs = expiresAt - Date.now();
    if (isRefreshing || restMs <= 0 || restMs > DAM_TOKEN_REFRESH_WINDOW_MS) return;
    isRefreshing = true;
    await refreshProviderToken(damType).catch((error: unknown) =>
      console.error(`[useDamTokenRefresh] Failed to refresh token for ${damType}:`, error),
    );
    isRefreshing = false;
  };
  void check();
  const timer = setInterval(() => void check(), DAM_TOKEN_REFRESH_INTERVAL_MS);
  return () => clearInterval(timer);
}
