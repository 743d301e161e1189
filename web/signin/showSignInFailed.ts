import { apiErrorCode } from "../api/errors";
import { toast } from "../ui/toast";

/** For a sign-in that is completed outside this page, where its form has no place for the reason. */
export function showSignInFailed(error?: unknown): void {
  toast.error(
    "Could not sign you in",
    apiErrorCode(error) === "sso_required"
      ? "Your company uses single sign-on: enter your work address below."
      : "Choose how to sign in again",
  );
}
