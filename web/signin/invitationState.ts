import type { InvitationPreview } from "../api/workspacesApi";

export type InvitationState =
  | "loading"
  | "unreachable"
  | "invalid"
  | "expired"
  | "revoked"
  | "accepted"
  | "need-login"
  | "email-mismatch"
  | "ready";

interface InvitationFacts {
  isLoading: boolean;
  /** There is no preview, as the service could not be asked. */
  isUnreachable: boolean;
  preview: InvitationPreview | undefined;
  /** Who is signed in. "unknown" until the service has said, and "silent" once that has taken long. */
  session: { email: string } | "unknown" | "silent" | null;
}

export function deriveInvitationState({
  isLoading,
  isUnreachable,
  preview,
  session,
}: InvitationFacts): InvitationState {
  if (isLoading) return "loading";
  if (!preview) return isUnreachable ? "unreachable" : "invalid";
  const { status, invitedEmail } = preview;
  if (status === "expired" || status === "revoked" || status === "accepted") return status;
  if (status !== "pending") return "invalid";
  if (session === null) return "need-login";
  if (session === "unknown") return "loading";
  if (session === "silent") return "unreachable";
  return session.email.toLowerCase() === invitedEmail.toLowerCase() ? "ready" : "email-mismatch";
}
