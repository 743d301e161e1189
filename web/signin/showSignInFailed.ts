import { toast } from "../ui/toast";

/** For a sign-in that is completed outside this page, where its form has no place for the reason. */
export function showSignInFailed(): void {
  toast.error("Could not sign you in", "Choose how to sign in again");
}
