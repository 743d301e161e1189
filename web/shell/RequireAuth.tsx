import { useEffect, useState } from "react";
import { Navigate, Outlet, useLocation } from "react-router";
import { identifyVisitor } from "../account/identifyVisitor";
import { SessionLoading } from "../account/SessionLoading";
import { trackMeetingRoomLogin } from "../account/trackMeetingRoomLogin";
import { detectPlatform, Platform } from "../platform/platform";
import { loginPathFor } from "../platform/routePaths";
import { guestUserAtom, userAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";
import {
  BETA_AGREEMENT_PATH,
  betaAgreementAcceptedAtom,
  useBetaAgreementMigration,
} from "./agreement/useBetaAgreement";

/** Lets signed-in people and guests through; everybody else signs in first and then comes back here. */
export function RequireAuth() {
  const { pathname, search } = useLocation();
  const userId = useAtomValue(userAtom)?.id;
  // By id: restoring the tab's guest makes a new record of the same person, which is no reason to ask again.
  const guestId = useAtomValue(guestUserAtom)?.id;
  const agreed = useAtomValue(betaAgreementAcceptedAtom);
  useBetaAgreementMigration();
  const [access, setAccess] = useState<"checking" | "granted" | "refused">("checking");

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again at every change of page or guest
  useEffect(() => {
    if (userId) {
      setAccess("granted");
      return;
    }
    const asking = new AbortController();
    void identifyVisitor(asking.signal).then((visitor) => {
      if (asking.signal.aborted) return;
      if (visitor === "user") trackMeetingRoomLogin(detectPlatform());
      setAccess(visitor ? "granted" : "refused");
    });
    return () => asking.abort();
  }, [userId, guestId, pathname]);

  // The loading view stays while the next page loads: without it the window would be empty for that time.
  if (access !== "granted") {
    return (
      <>
        <SessionLoading />
        {access === "refused" && <Navigate to={loginPathFor(pathname + search)} replace />}
      </>
    );
  }
  // The user is briefly null during a sign-out; checking then would send the next sign-in to the agreement.
  const isSomebodyHere = Boolean(userId || guestId);
  const mustAgree = isSomebodyHere && !agreed && detectPlatform() === Platform.DESKTOP;
  if (mustAgree && pathname !== BETA_AGREEMENT_PATH) {
    return <Navigate to={BETA_AGREEMENT_PATH} replace />;
  }
  return <Outlet />;
}
