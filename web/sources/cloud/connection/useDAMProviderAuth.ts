import { useCallback, useEffect, useRef, useState } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { damApi } from "../../../api/damApi";
import { clearDamSessionToken } from "../../../api/damSession";
import { CLOUD_PROVIDERS, cloudProviderOf } from "../../../stores/cloudProviders";
import { lossOf } from "../../../stores/loss";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";
import type { StorageProvider } from "../../../stores/vocabulary";
import { deselectSource, isSourceInUse, type SourceTest } from "../../../streaming/sources";
import {
  damAuthFailedAtomFamily,
  damSessionActions,
  useDamSessionActions,
} from "../../../streaming/store/damSessions";
import { streaming } from "../../../streaming/streaming";
import { askAboutLoss } from "../../../ui/askAboutLoss";
import { toast } from "../../../ui/toast";
import { forgetNavigation } from "../browser/DamNavigation";
import { refreshPreparedFiles } from "../preparation/preparedFiles";
import { type ConnectionResult, checkConnection } from "./providerConnection";
import { useDamTokenRefresh } from "./useDamTokenRefresh";

/** A session that is still refused can't be continued: the account has to be connected anew. */
async function recheckConnection(
  damType: StorageProvider,
  trackConnectSuccess?: boolean,
): Promise<ConnectionResult> {
  const result = await checkConnection(damType, trackConnectSuccess);
  if (result.kind !== "expired") return result;
  damSessionActions.setAuthFailed(damType, false);
  return { kind: "disconnected" };
}

/** What a provider's panel knows of the presenter's account. */
export type PanelConnection =
  | { phase: "checking" }
  | { phase: "connected"; email?: string }
  | { phase: "disconnected" }
  /** The provider's consent page is open. */
  | { phase: "connecting" }
  /** Connecting needs a click: the browser refused the window, or the last attempt failed. */
  | { phase: "blocked" }
  | { phase: "expired" };

interface ProviderAuthOptions {
  damType: StorageProvider;
  errorToastGroup?: string;
  disconnectSuccessMessage?: string;
  onDisconnected?: () => void;
  /** False where the connect form reports the success itself. */
  trackConnectSuccess?: boolean;
}

function panelConnectionOf(result: ConnectionResult): PanelConnection {
  switch (result.kind) {
    case "connected":
      return { phase: "connected", email: result.account.email };
    case "failed":
      return { phase: "blocked" };
    case "disconnected":
    case "expired":
      return { phase: result.kind };
  }
}

const isFileOf =
  (damType: StorageProvider): SourceTest =>
  ({ damFile }) =>
    cloudProviderOf(damFile) === damType;

/** Ends the presentation of the provider's file first: its viewers would lose it in the middle. */
export async function disconnectProvider(damType: StorageProvider): Promise<void> {
  const isOfProvider = isFileOf(damType);
  if (isSourceInUse(isOfProvider)) {
    await streaming
      .stopStreaming()
      .catch((error: unknown) =>
        console.error("[useDAMProviderAuth] Failed to stop stream before disconnect:", error),
      );
  }
  await damApi.disconnect(damType);
  deselectSource(isOfProvider);
  mixpanelService.track(MixpanelEvent[`DesktopDisconnect${CLOUD_PROVIDERS[damType].eventKey}`], { damType });
  damSessionActions.setAuthFailed(damType, false);
  // Otherwise the next panel would refresh the removed token, and report an expired session.
  damSessionActions.setTokenExpiry(damType, null);
  forgetNavigation(damType);
  void refreshPreparedFiles(damType);
}

/** The presenter's account at one provider, checked when the panel opens and kept connected while it is open. */
export function useDAMProviderAuth({
  damType,
  errorToastGroup = "dam-auth-error",
  disconnectSuccessMessage = "Disconnected successfully",
  onDisconnected,
  trackConnectSuccess,
}: ProviderAuthOptions) {
  const isExpired = useAtomValue(damAuthFailedAtomFamily(damType));
  const [connection, setConnection] = useState<PanelConnection>({ phase: "checking" });
  const [isDisconnecting, setDisconnecting] = useState(false);
  const latest = useRef(0);
  const { setAuthFailed } = useDamSessionActions();
  useDamTokenRefresh(damType);

  /** Takes in the result unless a newer one is awaited, or the panel is gone. */
  const follow = useCallback(
    async (awaited: Promise<ConnectionResult>) => {
      latest.current += 1;
      const number = latest.current;
      setConnection({ phase: "checking" });
      const result = await awaited;
      if (number !== latest.current) return;
      setConnection(panelConnectionOf(result));
      // Without the account, the list was empty.
      if (result.kind === "connected") void refreshPreparedFiles(damType);
      if (result.kind === "failed") {
        const next = `Try to connect ${CLOUD_PROVIDERS[damType].label} again.`;
        toast.error(result.message, next, { group: errorToastGroup });
      }
    },
    [errorToastGroup, damType],
  );
  const refetchStatus = useCallback(
    () => follow(checkConnection(damType, trackConnectSuccess)),
    [follow, damType, trackConnectSuccess],
  );

  useEffect(() => {
    if (!sharedStore.get(damAuthFailedAtomFamily(damType))) void refetchStatus();
    return () => {
      latest.current += 1;
    };
  }, [refetchStatus, damType]);

  const shown: PanelConnection = isExpired ? { phase: "expired" } : connection;
  return {
    connection: shown,
    isAuthenticated: shown.phase === "connected",
    loading: shown.phase === "checking" || shown.phase === "connecting",
    userInfo: shown.phase === "connected" ? { email: shown.email } : null,
    authFailed: shown.phase === "expired",
    /** Connecting needs a click. */
    connectBlocked: shown.phase === "blocked",
    follow,
    refetchStatus,
    begin: useCallback(() => setConnection({ phase: "connecting" }), []),
    /** Ends an attempt to connect; the next one needs a click. */
    block: useCallback(
      () => setConnection((current) => (current.phase === "connecting" ? { phase: "blocked" } : current)),
      [],
    ),
    reconnect() {
      clearDamSessionToken(damType);
      setAuthFailed(damType, false);
      void follow(recheckConnection(damType, trackConnectSuccess));
    },
    isDisconnecting,
    async handleDisconnect() {
      const loss = lossOf(sharedStore.get, isFileOf(damType));
      if (!(await askAboutLoss(loss, `Sign out of ${CLOUD_PROVIDERS[damType].label}?`, "Sign out"))) return;
      setDisconnecting(true);
      try {
        await disconnectProvider(damType);
        toast.info(disconnectSuccessMessage);
        // Not "disconnected": the panel would at once connect again.
        setConnection({ phase: "blocked" });
        onDisconnected?.();
      } catch (error) {
        console.error("[useDAMProviderAuth] Error disconnecting:", error);
        toast.error("Failed to disconnect", "Your account is still connected. Please try again.", {
          group: errorToastGroup,
        });
      } finally {
        setDisconnecting(false);
      }
    },
  };
}

export type ProviderAuth = ReturnType<typeof useDAMProviderAuth>;
