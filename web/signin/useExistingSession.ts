import { useEffect, useState } from "react";
import { useNavigate } from "react-router";
import { checkSession } from "../account/checkSession";
import { useAuthActions } from "../account/useAuthActions";
import { getOperatingSystem, hostCapabilities } from "../platform/platform";
import { userAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { signedInMark } from "../stores/signedInMark";
import { rememberedReturnPath } from "./returnPath";

/**
 * Takes people on whose session turns up while they look at a sign-in page: a node that has just started doesn't know it
 * at first, on Windows the sign-in may have ended before this page could hear of it, and a page that keeps uploads has it
 * done in another tab. Returns whether that is still possible.
 */
export function useExistingSession(): boolean {
  const navigate = useNavigate();
  const { setUser } = useAuthActions();
  const [isAwaited, setIsAwaited] = useState(
    () => signedInMark.isSet() || getOperatingSystem() === "Windows",
  );

  useEffect(() => signedInMark.onSetElsewhere(() => setIsAwaited(true)), []);
  useEffect(() => {
    if (!isAwaited) return;
    // Some meeting clients' pages move on by themselves.
    const goOn = () =>
      hostCapabilities().signsInByItself
        ? undefined
        : navigate(rememberedReturnPath() ?? "/", { replace: true });
    if (sharedStore.get(userAtom)) {
      void goOn();
      return;
    }
    const asking = new AbortController();
    void checkSession(asking.signal)
      .catch(() => null)
      .then((user) => {
        if (asking.signal.aborted) return;
        // Somebody who has signed in on this page meanwhile is led on by what they used.
        if (!user?.id || sharedStore.get(userAtom)) return setIsAwaited(false);
        // Still awaited: the page would make them a guest before it has left.
        setUser(user);
        void goOn();
      });
    return () => asking.abort();
  }, [isAwaited, navigate, setUser]);
  return isAwaited;
}
