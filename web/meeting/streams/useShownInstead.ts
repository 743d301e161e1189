import { useEffect, useState } from "react";
import { isNextVideoAwaitedAtom, ownPresentationAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { activeStreamAtom } from "./streamsState";

const GROUP = "shown-instead";

/**
 * Whom everybody sees while the participant presents, too. Their own choice is no news to them. Undefined between two
 * videos, when nothing has changed for the participant.
 */
const shownInsteadAtom = atom((get) => {
  const own = get(ownPresentationAtom);
  if (own && get(isNextVideoAwaitedAtom)) return undefined;
  const shown = get(activeStreamAtom);
  const isOther = own && shown && shown.roomId !== own.roomId && get(stageRoomAtom).shown?.why !== "chosen";
  return isOther ? shown.userName : null;
});

/** Tells a presenter that nobody sees them yet. */
export function useShownInstead(): void {
  const latest = useAtomValue(shownInsteadAtom);
  const [name, setName] = useState<string | null>(null);
  if (latest !== undefined && latest !== name) setName(latest);
  useEffect(() => {
    if (name === null) return;
    const text = `Everybody still sees ${name}'s presentation. Yours follows when it ends.`;
    toast.warning(text, { group: GROUP, autoClose: false });
    return () => toast.dismiss(GROUP);
  }, [name]);
}
