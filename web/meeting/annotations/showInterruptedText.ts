import { copyText } from "../../ui/clipboard";
import { toast } from "../../ui/toast";

/** Gives a remark back to its writer. Over the next video, others would take it for one about that. */
export function showInterruptedText(text: string, isSent: boolean): void {
  toast.action(`Your text wasn't shown${isSent ? ", but goes into the review tool" : ""}:`, {
    message: text,
    autoClose: false,
    group: `interrupted-text:${text}`,
    // Leaving the meeting takes it along.
    maxAgeMs: 60_000,
    actions: [
      {
        label: "Copy",
        onClick: () => void copyText(text).then((isCopied) => isCopied || showInterruptedText(text, isSent)),
      },
    ],
  });
}
