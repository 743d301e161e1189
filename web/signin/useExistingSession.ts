import { useEffect } from "react";
import { useNavigate } from "react-router";
import { getOperatingSystem } from "../platform/platform";
import { askWhoIsHere } from "../session/askWhoIsHere";
import { useAuthActions } from "../session/useAuthActions";
import { guestUserAtom, userAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";

/** On Windows the sign-in may have ended before this page could hear of it: a session that is there counts. */
export function useExistingSession(): void {
  const navigate = useNavigate();
  const { setUser } = useAuthActions();
  const userId = useAtomValue(userAtom)?.id;
  const guestId = useAtomValue(guestUserAtom)?.id;

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again when the guest changes
  useEffect(() => {
    if (getOperatingSystem() !== "Windows") return;
    if (userId) {
      void navigate("/");
      return;
    }
    const asking = new AbortController();
    askWhoIsHere(asking.signal).then(
      (user) => {
        if (user?.id && !asking.signal.aborted) setUser(user);
      },
      () => undefined,
    );
    return () => asking.abort();
  }, [userId, guestId, navigate, setUser]);
}
