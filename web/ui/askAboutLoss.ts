import { type Loss, lossText } from "../stores/loss";
import { DialogKind, dialogs } from "./dialogs";

/** Resolves with whether to go on: at once if nothing would be lost. */
export async function askAboutLoss(loss: Loss | null, title: string, confirmLabel: string): Promise<boolean> {
  if (!loss) return true;
  return new Promise((resolve) => {
    dialogs.open(DialogKind.Confirm, {
      title,
      body: lossText(loss),
      confirmLabel,
      variant: "destructive",
      onConfirm: () => resolve(true),
      onCancel: () => resolve(false),
    });
  });
}
