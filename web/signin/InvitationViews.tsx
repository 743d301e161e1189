import type { ReactNode } from "react";
import { Button } from "../ui/Button";
import { LogoSignature } from "../ui/LogoSignature";

export function InvitationFrame({ children }: { children: ReactNode }) {
  return (
    <main className="grid min-h-screen place-items-center p-6">
      <div className="flex w-full max-w-[420px] flex-col items-start gap-6 rounded-lg border border-line p-8 wrap-anywhere">
        <LogoSignature className="mb-4 w-48" />
        {children}
      </div>
    </main>
  );
}

const SIGN_OUT_NOTE = "This also stops what you present or upload in other tabs.";

interface InvitationMismatchViewProps {
  orgName: string;
  invitedEmail: string;
  signedInEmail: string;
  isSigningOut: boolean;
  onSignOut: () => void;
}

export function InvitationMismatchView(props: InvitationMismatchViewProps) {
  const { orgName, invitedEmail, signedInEmail, isSigningOut, onSignOut } = props;
  return (
    <InvitationFrame>
      <h1 className="text-h2">You're signed in with a different account</h1>
      <p className="text-ink-muted">
        This invitation to <b className="font-semibold text-ink">{orgName}</b> was sent to {invitedEmail}, but
        you're signed in as {signedInEmail}.
      </p>
      <Button className="w-full" loading={isSigningOut} onClick={onSignOut}>
        Sign out
      </Button>
      <p className="text-body-sm text-ink-muted">{SIGN_OUT_NOTE}</p>
    </InvitationFrame>
  );
}

interface InvitationReadyViewProps {
  inviterName: string;
  isAccepting: boolean;
  isSigningOut: boolean;
  onAccept: () => void;
  onSignOut: () => void;
}

export function InvitationReadyView(props: InvitationReadyViewProps) {
  const { inviterName, isAccepting, isSigningOut, onAccept, onSignOut } = props;
  return (
    <InvitationFrame>
      <p className="text-body-lg">
        <b className="font-semibold">{inviterName}</b> invited you to join their workspace.
      </p>
      <Button className="w-full" loading={isAccepting} onClick={onAccept}>
        Accept and go to workspace
      </Button>
      <p className="text-body-sm text-ink-muted">
        Not you?{" "}
        <button
          type="button"
          disabled={isSigningOut}
          onClick={onSignOut}
          className="rounded-sm font-medium text-accent hover:underline disabled:text-ink-disabled"
        >
          Sign in with a different account
        </button>
        . {SIGN_OUT_NOTE}
      </p>
    </InvitationFrame>
  );
}
