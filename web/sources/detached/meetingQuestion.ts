import { type AskPresenter, startPage } from "../../streaming/seat/askAtStart";

/*
 * What the start of this window's share asks. The window is mostly behind the meeting, whose page therefore shows the
 * question and sends the answer.
 */

let open: Parameters<AskPresenter>[0] | null = null;
/** An older page of the meeting can't show any: this window does. */
let isShownInMeeting = false;
let isReplacement = false;

export const openQuestion = () =>
  open ? { title: open.title, text: open.text, confirmLabel: open.confirmLabel } : undefined;

/** `announce` tells the meeting's page of the question. Returns the function that ends it. */
export function askInMeeting(meetingId: string | undefined, announce: () => void): () => void {
  const thisPage = { ...startPage };
  const ask: AskPresenter = (question) => {
    open = question;
    const close = isShownInMeeting ? announce() : thisPage.ask(question);
    return () => {
      open = null;
      close?.();
    };
  };
  Object.assign(startPage, { meetingId: () => meetingId, isReplacing: () => isReplacement, ask });
  return () => void Object.assign(startPage, thisPage);
}

/** Reads a request for a start. It names the text that the presenter has agreed to; an older page names none. */
export function takeRequest({ agreedTo, ...request }: { agreedTo?: string; isReplacement?: boolean }): void {
  isShownInMeeting = agreedTo !== undefined;
  isReplacement = request.isReplacement === true;
  if (!open || open.text !== agreedTo) return;
  const { onConfirm } = open;
  open = null;
  void onConfirm();
}

/** Ends the start, and keeps the capture. Returns whether there was a question. */
export function declineQuestion(): boolean {
  const declined = open;
  declined?.onCancel?.();
  return declined !== null;
}
