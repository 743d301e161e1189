import { DialogKind, dialogs } from "../ui/dialogs";

interface Answers {
  onConfirm: () => Promise<void>;
  onCancel?: () => void;
}

/** `loss` says what would be given up. */
export function confirmStopBuffering(loss: string, answers: Answers): void {
  dialogs.open(DialogKind.Confirm, {
    title: "Stop buffering?",
    body: `${loss} Continue?`,
    confirmLabel: "Continue",
    variant: "destructive",
    ...answers,
  });
}
