import { isReplaceableAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";

/** While something is presented, a choice takes its place without another press of Start. */
export function GoesLiveNote() {
  const isReplaced = useAtomValue(isReplaceableAtom);
  return isReplaced && <p className="text-body-sm text-ink-muted">What you select goes live at once.</p>;
}
