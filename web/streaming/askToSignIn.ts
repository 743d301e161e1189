import { DialogKind, dialogs } from "../ui/dialogs";

/** The page checks the session again, finds none, and returns here after sign-in. */
export function askToSignIn(): void {
  dialogs.open(DialogKind.Confirm, {
    title: "You have been signed out",
    body: "Your session has ended. Sign in again to go on.",
    confirmLabel: "Sign in",
    onConfirm: () => window.location.reload(),
  });
}
