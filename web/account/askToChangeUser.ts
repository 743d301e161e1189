import type { SessionUser } from "../stores/identityState";
import { DialogKind, dialogs } from "../ui/dialogs";

/** For a page that a meeting client has opened in a browser. `purpose` begins the sentence that gives the reason. */
export function askToChangeUser({ email }: SessionUser, purpose: string): Promise<boolean> {
  return new Promise((resolve) => {
    dialogs.open(DialogKind.Confirm, {
      title: "Switch account?",
      body: `This browser is signed in as ${email}. ${purpose}, it has to be signed in as you are in the meeting.`,
      confirmLabel: "Switch account",
      onConfirm: () => resolve(true),
      onCancel: () => resolve(false),
    });
  });
}
