import { isReplaceableAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";

/** While something is presented, a choice takes its place without another press of Start. */
export function GoesLiveNote({ what = "What you select" }) {
  const isReplaced = useAtomValue(isReplaceableAtom);
  return isReplaced && <p className="text-body-sm text-ink-muted">{what} goes live at once.</p>;
}
