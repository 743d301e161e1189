import { isReplaceableAtom } from "../../stores/presentation";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { stopPresenting } from "../participants/stopPresenting";

const GROUP = "still-presenting";

const isRoomShownAtom = atom(true);

/**
 * What is presented goes on when the meeting's page gives way to one without a Stop: once Zoom's host has ended the
 * collaborate mode, tablets and browsers still show it. Returns the function to call as the page goes.
 */
export function offerStopOnceLeft(): () => void {
  sharedStore.set(isRoomShownAtom, true);
  return () => sharedStore.set(isRoomShownAtom, false);
}

followAtom(
  atom((get) => !get(isRoomShownAtom) && get(isReplaceableAtom)),
  (isLeft) => {
    if (!isLeft) return toast.dismiss(GROUP);
    const onClick = () => void stopPresenting("[MeetingRoom] Failed to stop streaming after the meeting:");
    const actions = [{ label: "Stop presenting", primary: true, onClick }];
    toast.action("You are still presenting", { group: GROUP, autoClose: false, actions });
  },
);
