import { meetingPermissionsAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { copyText } from "../../ui/clipboard";
import { toast } from "../../ui/toast";

/** Gives a remark back to its writer. Over the next video, others would take it for one about that. */
export function showInterruptedText(text: string): void {
  toast.action(`${interruption()} Your text wasn't shown:`, {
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

function interruption(): string {
  if (sharedStore.get(stageRoomAtom).shown === null) return "The presentation has ended.";
  if (!sharedStore.get(meetingPermissionsAtom).canDraw) return "You can't draw any more.";
  return "The film has changed.";
}
