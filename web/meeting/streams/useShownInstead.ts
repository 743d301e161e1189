import { useEffect } from "react";
import { ownPresentationAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { activeStreamAtom } from "./streamsState";

const GROUP = "shown-instead";

/** Whom everybody sees while the participant presents, too. Their own choice is no news to them. */
const shownInsteadAtom = atom((get) => {
  const own = get(ownPresentationAtom);
  const shown = get(activeStreamAtom);
  const isOther = own && shown && shown.roomId !== own.roomId && get(stageRoomAtom).shown?.why !== "chosen";
  return isOther ? shown.userName : null;
});

/** Tells a presenter that nobody sees them yet. */
export function useShownInstead(): void {
  const name = useAtomValue(shownInsteadAtom);
  useEffect(() => {
    if (name === null) return;
    const text = `Everybody still sees ${name}'s presentation. Yours follows when it ends.`;
    toast.warning(text, { group: GROUP, autoClose: false });
    return () => toast.dismiss(GROUP);
  }, [name]);
}
