import { useEffect } from "react";
import { useNavigate } from "react-router";
import { checkSession } from "../account/checkSession";
import { useAuthActions } from "../account/useAuthActions";
import { getOperatingSystem } from "../platform/platform";
import { userAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";

/**
 * On Windows the sign-in may have ended before this page could hear of it: a session that is there counts.
 * A user who signs in on this page returns to where they came from, which is not decided here.
 */
export function useExistingSession(): void {
  const navigate = useNavigate();
  const { setUser } = useAuthActions();

  useEffect(() => {
    if (getOperatingSystem() !== "Windows") return;
    if (sharedStore.get(userAtom)) {
      void navigate("/");
      return;
    }
    const asking = new AbortController();
    checkSession(asking.signal).then(
      (user) => {
        if (!user?.id || asking.signal.aborted) return;
        setUser(user);
        void navigate("/");
      },
      () => undefined,
    );
    return () => asking.abort();
  }, [navigate, setUser]);
}
