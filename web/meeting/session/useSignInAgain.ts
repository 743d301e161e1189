import { useEffect } from "react";
import { useNavigate } from "react-router";
import { authActions } from "../../account/useAuthActions";
import { detectPlatform } from "../../platform/platform";
import { buildLoginRedirectUrl } from "../../platform/routePaths";
import { disconnectWebSocket } from "../../realtime/socket";

/** The service does not know this participant (any more). */
export function useSignInAgain(isRefused: boolean): void {
  const navigate = useNavigate();
  useEffect(() => {
    if (!isRefused) return;
    authActions.clearAllAuth();
    // It would go on asking with a session that has ended.
    disconnectWebSocket();
    void navigate(buildLoginRedirectUrl(detectPlatform(), window.location), { replace: true });
  }, [isRefused, navigate]);
}
