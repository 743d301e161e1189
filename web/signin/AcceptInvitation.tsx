import { useEffect, useState } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import { askForSessionNow, checkSession, isSessionCheckSilentAtom } from "../account/checkSession";
import { RetryButton } from "../account/RetryButton";
import { useAuthActions } from "../account/useAuthActions";
import { useLogout } from "../account/useLogout";
import { useAcceptInvitation, useInvitationPreview } from "../account/workspaceQueries";
import { workspacePath } from "../account/workspaceSelection";
import { apiErrorMessage, SERVER_UNREACHABLE_TEXT } from "../api/errors";
import { mayPass } from "../lib/retry";
import { AppRoute, loginPathFor } from "../platform/routePaths";
import { userAtom } from "../stores/identityState";
import { useFirstLoad } from "../stores/queryClient";
import { useAtomValue } from "../stores/sharedStore";
import { LoadingView } from "../ui/LoadingView";
import { toast } from "../ui/toast";
import { InvitationFrame, InvitationMismatchView, InvitationReadyView } from "./InvitationViews";
import { deriveInvitationState } from "./invitationState";

/** Each with what to do about it. */
const ENDED: Record<"expired" | "revoked" | "accepted" | "invalid", [text: string, advice?: string]> = {
  expired: ["This invitation has expired. Ask an admin to resend it."],
  revoked: [
    "This invitation has been revoked.",
    "Use the one of your latest mail, or ask an admin for a new one.",
  ],
  accepted: ["This invitation was already accepted."],
  // Also that of an earlier mail: each one replaces the link of the last.
  invalid: [
    "This invitation link is not valid.",
    "Use the one of your latest mail, or ask an admin to resend it.",
  ],
};

/** The page lies outside the sign-in guard, so that an ended invitation says so to anybody. */
function useSignedInUser(hasInvitation: boolean) {
  const user = useAtomValue(userAtom);
  const { setUser } = useAuthActions();
  const [isChecking, setIsChecking] = useState(user === null && hasInvitation);
  const isSilent = useAtomValue(isSessionCheckSilentAtom);

  useEffect(() => {
    if (!isChecking) return;
    const asking = new AbortController();
    checkSession(asking.signal)
      .then((found) => {
        if (found && !asking.signal.aborted) setUser(found);
      })
      .catch(() => undefined)
      .finally(() => {
        if (!asking.signal.aborted) setIsChecking(false);
      });
    return () => asking.abort();
  }, [isChecking, setUser]);

  const unknown = isSilent ? ("silent" as const) : ("unknown" as const);
  return {
    session: user ?? (isChecking ? unknown : null),
    checkAgain() {
      if (isChecking) askForSessionNow();
      else setIsChecking(user === null);
    },
  };
}

export default function AcceptInvitation() {
  const token = useSearchParams()[0].get("token") ?? "";
  const navigate = useNavigate();
  const { session, checkAgain } = useSignedInUser(token !== "");
  const invitation = useInvitationPreview(token);
  const { data: preview, error, isPending, refetch } = invitation;
  const isLoading = useFirstLoad(invitation);
  const { mutateAsync: acceptInvitation } = useAcceptInvitation();
  // The mutation's own flag comes a moment later, and a double click would accept twice.
  const [isAccepting, setIsAccepting] = useState(false);
  const invitedEmail = preview?.invitedEmail ?? "";
  const loginHash = `#${new URLSearchParams({ email: invitedEmail })}`;
  const state = deriveInvitationState({
    isLoading: token !== "" && isLoading,
    isUnreachable: token !== "" && (isPending || mayPass(error)),
    preview,
    session,
  });
  // Who is signed in with the invited address and asks for a different account wants another one.
  const { logout, isLoading: isSigningOut } = useLogout({ loginHash: state === "ready" ? "" : loginHash });

  // Signing out shows the sign-in page by itself; loading another page now would cut off its requests.
  const needsLogin = state === "need-login" && !isSigningOut;
  useEffect(() => {
    if (!needsLogin) return;
    const back = `${AppRoute.ACCEPT_INVITATION}?token=${encodeURIComponent(token)}`;
    window.location.replace(loginPathFor(back) + loginHash);
  }, [needsLogin, token, loginHash]);

  const accept = async () => {
    setIsAccepting(true);
    try {
      const joined = await acceptInvitation(token);
      toast.info("Invitation accepted");
      // Whom they present for is another choice.
      await navigate(joined ? workspacePath(joined.slug) : "/home");
    } catch (error) {
      toast.error(apiErrorMessage(error) ?? "Could not accept invitation");
      await refetch();
    } finally {
      setIsAccepting(false);
    }
  };

  const retry = () => {
    checkAgain();
    return refetch();
  };

  switch (state) {
    case "loading":
    case "need-login":
      return <LoadingView />;
    case "email-mismatch":
      return (
        <InvitationMismatchView
          orgName={preview?.orgName ?? ""}
          invitedEmail={invitedEmail}
          signedInEmail={typeof session === "object" && session ? session.email : ""}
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
          <RetryButton className="w-full" onRetry={retry} />
        </InvitationFrame>
      );
    default: {
      const [text, advice] = ENDED[state];
      return (
        <InvitationFrame>
          <p className="text-body-lg">{text}</p>
          {advice && <p className="text-ink-muted">{advice}</p>}
          {state === "accepted" && (
            // People open the mail again to get to their workspace.
            <Link to="/home" className="font-medium text-accent hover:underline">
              Open the workspace
            </Link>
          )}
        </InvitationFrame>
      );
    }
  }
}
