import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import type { DamAccount } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { clearDamSessionToken } from "../../../api/damSession";
import { apiErrorMessage, isApiError, isUnauthorizedError } from "../../../api/errors";
import { errorMessage } from "../../../lib/errorMessage";
import { retryPress } from "../../../lib/retry";
import { CLOUD_PROVIDERS } from "../../../stores/cloudProviders";
import type { StorageProvider } from "../../../stores/vocabulary";
import { damSessionActions } from "../../../streaming/store/damSessions";

const EXCHANGE_FAILED_TEXT = "Failed to complete DAM authentication";

export type ConnectionResult =
  | { kind: "connected"; account: DamAccount }
  | { kind: "disconnected" }
  /** The provider has ended the session; every panel of this provider learns of it. */
  | { kind: "expired" }
  | { kind: "failed"; message: string };

export function trackConnection(
  damType: StorageProvider,
  phase: "Start" | "Success" | "Failure",
  props: object,
) {
  const name = `DesktopConnect${CLOUD_PROVIDERS[damType].eventKey}${phase}` as const;
  mixpanelService.track(MixpanelEvent[name], { ...props });
}

/** What the service or the failure itself says, for the presenter and for the analytics. */
export function connectionError(error: unknown, fallback = "Unknown error") {
  const body = isApiError(error) ? error.response?.data : undefined;
  return { error: apiErrorMessage(error) ?? errorMessage(error, fallback), errorCode: body?.statusCode };
}

function expire(damType: StorageProvider): ConnectionResult {
  clearDamSessionToken(damType);
  damSessionActions.setAuthFailed(damType, true);
  return { kind: "expired" };
}

/** Asks for a new provider token. Rejects when there is none; a 401 marks the session as expired. */
export async function refreshProviderToken(damType: StorageProvider): Promise<void> {
  try {
    const { success, expiresAt } = await damApi.refreshToken(damType);
    if (!success) throw new Error(`${CLOUD_PROVIDERS[damType].label} gave no new token`);
    damSessionActions.setTokenExpiry(damType, expiresAt);
    damSessionActions.setAuthFailed(damType, false);
  } catch (error) {
    if (isUnauthorizedError(error)) expire(damType);
    throw error;
  }
}

async function readAccount(damType: StorageProvider, isNew: boolean): Promise<ConnectionResult> {
  try {
    const account = await retryPress(() => damApi.getCurrentUser(damType));
    damSessionActions.setAuthFailed(damType, false);
    if (isNew) trackConnection(damType, "Success", { accountId: account.account_id });
    return { kind: "connected", account };
  } catch (error) {
    console.error("[useDAMProviderAuth] Error fetching user info:", error);
    const failure = connectionError(error);
    trackConnection(damType, "Failure", failure);
    return isUnauthorizedError(error) ? expire(damType) : { kind: "failed", message: failure.error };
  }
}

/** Whether the presenter's account at a provider is connected, with a token that is good. Never fails. */
export async function checkConnection(
  damType: StorageProvider,
  trackConnectSuccess = true,
): Promise<ConnectionResult> {
  try {
    const { authenticated, needsRefresh, expiresAt } = await retryPress(() => damApi.checkStatus(damType));
    if (!authenticated) return { kind: "disconnected" };
    if (needsRefresh) {
      // Without a token, the panel would open the provider's consent page.
      const failure = await retryPress(() => refreshProviderToken(damType)).then(
        () => null,
        (error: unknown) => ({ error }),
      );
      if (failure) return { kind: isUnauthorizedError(failure.error) ? "expired" : "disconnected" };
    } else {
      damSessionActions.setTokenExpiry(damType, expiresAt);
    }
  } catch (error) {
    console.error("[useDAMProviderAuth] Error checking DAM status:", error);
    return { kind: "failed", message: "Failed to check authentication status" };
  }
  return readAccount(damType, trackConnectSuccess);
}

/** Completes a connection with the one-time session that the provider's consent came back with. Never fails. */
export async function completeConnection(
  damType: StorageProvider,
  sessionId: string,
): Promise<ConnectionResult> {
  try {
    const { success, expiresAt } = await damApi.exchangeSession(sessionId);
    if (!success) return { kind: "failed", message: EXCHANGE_FAILED_TEXT };
    damSessionActions.setTokenExpiry(damType, expiresAt);
  } catch (error) {
    console.error("[DAMPanel] DAM exchange failed:", error);
    return isUnauthorizedError(error) ? expire(damType) : { kind: "failed", message: EXCHANGE_FAILED_TEXT };
  }
  return readAccount(damType, true);
}
