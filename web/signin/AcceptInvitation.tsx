import { useEffect, useState } from "react";
import { useNavigate, useSearchParams } from "react-router";
import { fetchSessionUser } from "../account/fetchSessionUser";
import { useAuthActions } from "../account/useAuthActions";
import { setWorkspaceSlug } from "../account/useCurrentWorkspace";
import { useLogout } from "../account/useLogout";
import { useAcceptInvitation, useInvitationPreview } from "../account/workspaceQueries";
import { apiErrorMessage, SERVER_UNREACHABLE_TEXT } from "../api/errors";
import { AppRoute, loginPathFor } from "../platform/routePaths";
import { userAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";
import { Button } from "../ui/Button";
import { LoadingView } from "../ui/LoadingView";
import { toast } from "../ui/toast";
import { InvitationFrame, InvitationMismatchView, InvitationReadyView } from "./InvitationViews";
import { deriveInvitationState } from "./invitationState";

const ENDED = {
  expired: "This invitation has expired. Ask an admin to resend it.",
  revoked: "This invitation has been revoked.",
  accepted: "This invitation was already accepted.",
  invalid: "This invitation link is not valid.",
} as const;

/** The page lies outside the sign-in guard, so that an ended invitation says so to anybody. */
function useSignedInUser(hasInvitation: boolean) {
  const user = useAtomValue(userAtom);
  const { setUser } = useAuthActions();
  const [isChecking, setIsChecking] = useState(user === null && hasInvitation);

  useEffect(() => {
    if (!isChecking) return;
    const asking = new AbortController();
    fetchSessionUser(asking.signal)
      .then((found) => {
        if (found?.id && !asking.signal.aborted) setUser(found);
      })
      .catch(() => undefined)
      .finally(() => {
        if (!asking.signal.aborted) setIsChecking(false);
      });
    return () => asking.abort();
  }, [isChecking, setUser]);

  return { user, isChecking };
}

export default function AcceptInvitation() {
  const token = useSearchParams()[0].get("token") ?? "";
  const navigate = useNavigate();
  const { user, isChecking } = useSignedInUser(token !== "");
  const { data: preview, error, isLoading, refetch } = useInvitationPreview(token);
  const { mutateAsync: acceptInvitation } = useAcceptInvitation();
  // The mutation's own flag comes a moment later, and a double click would accept twice.
  const [isAccepting, setIsAccepting] = useState(false);
  const { logout, isLoading: isSigningOut } = useLogout();
  const state = deriveInvitationState({
    isLoading: isLoading || isChecking,
    error,
    preview,
    email: user?.email,
  });

  // Signing out shows the sign-in page by itself; loading another page now would cut off its requests.
  const needsLogin = state === "need-login" && !isSigningOut;
  useEffect(() => {
    if (!needsLogin) return;
    const back = `${AppRoute.ACCEPT_INVITATION}?token=${encodeURIComponent(token)}`;
    window.location.replace(loginPathFor(back));
  }, [needsLogin, token]);

  const accept = async () => {
    setIsAccepting(true);
    try {
      const joined = await acceptInvitation(token);
      toast.info("Invitation accepted");
      // "/home" leads to the workspace that was chosen last.
      if (joined) setWorkspaceSlug(joined);
      await navigate("/home");
    } catch (error) {
      toast.error(apiErrorMessage(error) ?? "Could not accept invitation");
      await refetch();
    } finally {
      setIsAccepting(false);
    }
  };

  switch (state) {
    case "loading":
    case "need-login":
      return <LoadingView />;
    case "email-mismatch":
      return (
        <InvitationMismatchView
          orgName={preview?.orgName ?? ""}
          invitedEmail={preview?.invitedEmail ?? ""}
          signedInEmail={user?.email ?? ""}
          isSigningOut={isSigningOut}
          onSignOut={() => void logout()}
        />
      );
    case "ready":
      return (
        <InvitationReadyView
          inviterName={preview?.inviterName ?? preview?.orgName ?? ""}
          isAccepting={isAccepting}
          isSigningOut={isSigningOut}
          onAccept={() => void accept()}
          onSignOut={() => void logout()}
        />
      );
    case "unreachable":
      return (
        <InvitationFrame>
          <p className="text-body-lg">{SERVER_UNREACHABLE_TEXT}</p>
          <Button className="w-full" onClick={() => void refetch()}>
            Try again
          </Button>
        </InvitationFrame>
      );
    default:
      return (
        <InvitationFrame>
          <p className="text-body-lg">{ENDED[state]}</p>
        </InvitationFrame>
      );
  }
}
