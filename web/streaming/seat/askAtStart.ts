import type { ReactNode } from "react";
import { connectedMeetingId } from "../../realtime/socket";
import { type ConfirmDialogConfig, DialogKind, dialogs } from "../../ui/dialogs";

/** What a start asks before viewers see anything. */
export interface StartQuestion {
  title: string;
  text: string;
  /** The text with its emphasis. */
  body?: ReactNode;
  confirmLabel: string;
}

/** Shows the question, and returns the function that closes it. */
export type AskPresenter = (question: StartQuestion & ConfirmDialogConfig) => () => void;

/**
 * Where the presenter has pressed Start, and looks: this page, unless it is the detached window of a meeting, which then
 * puts the meeting's page here.
 */
export const startPage = {
  meetingId: connectedMeetingId,
  /** For a detached window: the start takes the place of what the meeting's page presents. */
  isReplacing: () => false,
  ask: ((question) => dialogs.open(DialogKind.Confirm, question)) as AskPresenter,
};

/** Resolves when the presenter agrees. A start that is stopped meanwhile closes the question. */
export async function askAtStart(
  question: StartQuestion,
  declined: Error,
  signal: AbortSignal,
  ask = startPage.ask,
): Promise<void> {
  signal.throwIfAborted();
  let closeQuestion = () => {};
  await new Promise<void>((resolve, reject) => {
    // Another dialog may have replaced the question, which then gets no answer.
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
    closeQuestion = ask({
      body: question.text,
      ...question,
      variant: "destructive",
      onConfirm: resolve,
      onCancel: () => reject(declined),
    });
  }).finally(() => closeQuestion());
}
