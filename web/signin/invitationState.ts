import type { InvitationPreview } from "../api/types";

export type InvitationState =
  "loading" | "invalid" | "expired" | "revoked" | "accepted" | "need-login" | "email-mismatch" | "ready";

interface InvitationFacts {
  isLoading: boolean;
  preview: InvitationPreview | undefined;
  /** Of the person who is signed in. */
  email: string | undefined;
}

export function deriveInvitationState({ isLoading, preview, email }: InvitationFacts): InvitationState {
  if (isLoading) return "loading";
  if (!preview) return "invalid";
  const { status, invitedEmail } = preview;
  if (status === "expired" || status === "revoked" || status === "accepted") return status;
  if (status !== "pending") return "invalid";
  if (email === undefined) return "need-login";
  return email.toLowerCase() === invitedEmail.toLowerCase() ? "ready" : "email-mismatch";
}
