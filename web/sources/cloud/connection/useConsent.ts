import { useCallback, useEffect, useRef, useState } from "react";
import { authApi } from "../../../api/authApi";
import type { DamAuthSuccessMessage } from "../../../platform/damAuthMessage";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { hostCapabilities } from "../../../platform/platform";
import { CLOUD_PROVIDERS } from "../../../stores/cloudProviders";
import { useAtomValue } from "../../../stores/sharedStore";
import type { StorageProvider } from "../../../stores/vocabulary";
import { isWorkspaceKnownAtom } from "../../../stores/workspaceState";
import { useDamSessionActions } from "../../../streaming/store/damSessions";
import { toast } from "../../../ui/toast";
import { useUnmountSignal } from "../../../ui/useUnmountSignal";
import { openConsent } from "./openConsent";
import { completeConnection, connectionError, trackConnection } from "./providerConnection";
import type { ProviderAuth } from "./useDAMProviderAuth";

/** How soon the panel notices that the presenter has closed the consent page. */
const CLOSED_CHECK_MS = 1000;

/** Connects a provider by its consent page, which opens by itself. Returns the function that opens it again. */
export function useConsent(damType: StorageProvider, auth: ProviderAuth) {
  const { connection, follow, refetchStatus, begin, block } = auth;
  const [consentWindow, setConsentWindow] = useState<Window>();
  /**
   * Any page can open the one that reports a success, so only a pending consent takes it. The phase doesn't
   * tell: a window counts as closed while it shows a provider's page that is isolated from its opener.
   */
  const isPending = useRef(false);
  const unmountSignal = useUnmountSignal();
  const { setAuthFailed } = useDamSessionActions();

  const connect = useCallback(async () => {
    begin();
    trackConnection(damType, "Start", { damType });
    isPending.current = true;
    try {
      const result = await openConsent(damType);
      if (result.kind !== "opened") isPending.current = false;
      if (unmountSignal().aborted) return;
      if (result.kind === "session") await follow(completeConnection(damType, result.sessionId));
      if (result.kind === "blocked") block();
      if (result.kind === "opened") setConsentWindow(result.window);
    } catch (error) {
      isPending.current = false;
      console.error("[DAMPanel] Error during login:", error);
      trackConnection(damType, "Failure", { ...connectionError(error), errorCode: "login_error" });
      if (unmountSignal().aborted) return;
      block();
      toast.error(
        `Failed to authenticate with ${CLOUD_PROVIDERS[damType].label}`,
        "Press Connect to try again.",
        { group: "dam-auth-error" },
      );
    }
  }, [damType, follow, begin, block, unmountSignal]);

  const isConnected = connection.phase === "connected";
  useEffect(() => {
    if (isConnected) isPending.current = false;
  }, [isConnected]);

  // Runs once each time this becomes true.
  const isDue = useAtomValue(isWorkspaceKnownAtom) && connection.phase === "disconnected";
  useEffect(() => {
    if (isDue) void connect();
  }, [isDue, connect]);

  useEffect(() => {
    const onMessage = ({ origin, data }: MessageEvent<Partial<DamAuthSuccessMessage> | null>) => {
      if (origin !== window.location.origin || data?.type !== "DAM_AUTH_SUCCESS") return;
      if (isPending.current && data.damSession && data.damType === damType) {
        isPending.current = false;
        void follow(completeConnection(damType, data.damSession));
      }
    };
    window.addEventListener("message", onMessage);
    const unsubscribe = getDesktopBridge()?.onDamOAuthSuccess((connected) => {
      if (connected.damType !== damType) return;
      setAuthFailed(damType, false);
      void refetchStatus();
    });
    return () => {
      window.removeEventListener("message", onMessage);
      unsubscribe?.();
    };
  }, [damType, follow, refetchStatus, setAuthFailed]);

  useEffect(() => {
    if (!consentWindow) return;
    const timer = setInterval(() => {
      if (!consentWindow.closed) return;
      clearInterval(timer);
      block();
    }, CLOSED_CHECK_MS);
    return () => clearInterval(timer);
  }, [consentWindow, block]);

  useZoomReturn(connection.phase === "connecting", refetchStatus);
  return connect;
}

/** Nothing tells Zoom's embedded page that the browser is done. It looks when the person comes back to it. */
function useZoomReturn(isWaiting: boolean, check: () => Promise<void>): void {
  useEffect(() => {
    if (!isWaiting || !hostCapabilities().hasUserContext) return;
    const onFocus = async () => {
      const { getZoomAppContext } = await import("../../../platform/zoomSdk");
      const { context } = await getZoomAppContext();
      if (!(await authApi.getZoomMeetingInfo(context)).hasDamSession) return;
      await authApi.zoomExchangeCode(context);
      await check();
    };
    const listener = () =>
      void onFocus().catch((error: unknown) =>
        console.warn("[DAMPanel] The connection made in the browser was not taken over:", error),
      );
    window.addEventListener("focus", listener);
    return () => window.removeEventListener("focus", listener);
  }, [isWaiting, check]);
}
