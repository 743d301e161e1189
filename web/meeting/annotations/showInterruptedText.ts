import { activeRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { copyText } from "../../ui/clipboard";
import { toast } from "../../ui/toast";

/** Gives a remark back to its writer. Over the next video, others would take it for one about that. */
export function showInterruptedText(text: string): void {
  const reason =
    sharedStore.get(activeRoomIdAtom) === null ? "The presentation has ended." : "The film has changed.";
  toast.action(`${reason} Your text wasn't shown:`, {
    message: text,
    autoClose: false,
    group: `interrupted-text:${text}`,
    // Leaving the meeting takes it along.
    maxAgeMs: 60_000,
    actions: [
      {
        label: "Copy",
        onClick: () => void copyText(text).then((isCopied) => isCopied || showInterruptedText(text)),
      },
    ],
  });
}
