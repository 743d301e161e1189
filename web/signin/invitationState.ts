import { isPassingFailure } from "../api/errors";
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
  /** Why there is no preview. */
  error: unknown;
  preview: InvitationPreview | undefined;
  /** Of the person who is signed in. */
  email: string | undefined;
}

export function deriveInvitationState({
  isLoading,
  error,
  preview,
  email,
}: InvitationFacts): InvitationState {
  if (isLoading) return "loading";
  if (!preview) return isPassingFailure(error) ? "unreachable" : "invalid";
  const { status, invitedEmail } = preview;
  if (status === "expired" || status === "revoked" || status === "accepted") return status;
  if (status !== "pending") return "invalid";
  if (email === undefined) return "need-login";
  return email.toLowerCase() === invitedEmail.toLowerCase() ? "ready" : "email-mismatch";
}
