import { useQueries } from "@tanstack/react-query";
import { damApi } from "../../../api/damApi";
import { retryPress } from "../../../lib/retry";
import { queryClient } from "../../../stores/queryClient";
import type { StorageProvider } from "../../../stores/vocabulary";

export interface ProviderStatus {
  loading: boolean;
  authenticated: boolean;
  email?: string;
}

const STATUS_KEY = "dam-provider-status";
export const NOT_CONNECTED_TEXT = "Connect to your account";
const NOT_CONNECTED = { authenticated: false };

/** Never fails: what can't be asked counts as not connected, and connecting then tells why. */
async function checkProviderStatus(damType: StorageProvider): Promise<Omit<ProviderStatus, "loading">> {
  try {
    const { authenticated, needsRefresh } = await retryPress(() => damApi.checkStatus(damType));
    if (!authenticated) return NOT_CONNECTED;
    const isRenewed = !needsRefresh || (await retryPress(() => damApi.refreshToken(damType))).success;
    if (!isRenewed) return NOT_CONNECTED;
  } catch {
    return NOT_CONNECTED;
  }
  const account = await damApi.getCurrentUser(damType).catch(() => undefined);
  return { authenticated: true, email: account?.email };
}

export const refreshProviderStatuses = () => queryClient.invalidateQueries({ queryKey: [STATUS_KEY] });

/** Checked anew whenever a list of providers is shown. */
export function useProviderStatuses(providers: readonly StorageProvider[]) {
  const results = useQueries({
    queries: providers.map((damType) => ({
      queryKey: [STATUS_KEY, damType],
      queryFn: () => checkProviderStatus(damType),
      staleTime: 0,
      refetchOnMount: "always" as const,
    })),
  });
  const statuses = new Map<StorageProvider, ProviderStatus>();
  for (const [index, damType] of providers.entries()) {
    const { data = NOT_CONNECTED, isFetching = true } = results[index] ?? {};
    statuses.set(damType, { ...data, loading: isFetching });
  }
  return { statuses, refresh: refreshProviderStatuses };
}

export function providerStatusSubtitle({ loading, authenticated, email }: ProviderStatus): string {
  if (loading) return "Checking…";
  return authenticated ? email || "Connected" : NOT_CONNECTED_TEXT;
}
