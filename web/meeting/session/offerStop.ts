import { isReplaceableAtom } from "../../stores/presentation";
import { followAtom } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { stopPresenting } from "../participants/stopPresenting";

const GROUP = "still-presenting";

let endOffer = () => {};

/**
 * What is presented goes on when the meeting's page gives way to another one, which has no Stop: once Zoom's host has
 * ended the collaborate mode, tablets and browsers still show it. Returns the function to call as the page goes.
 */
export function offerStopOnceLeft(): () => void {
  endOffer();
  return () => {
    const unfollow = followAtom(isReplaceableAtom, (isPresenting) => {
      if (!isPresenting) return toast.dismiss(GROUP);
      const onClick = () => void stopPresenting("[MeetingRoom] Failed to stop streaming after the meeting:");
      toast.action("You are still presenting", {
        group: GROUP,
        autoClose: false,
        actions: [{ label: "Stop presenting", primary: true, onClick }],
      });
    });
    endOffer = () => {
      unfollow();
      toast.dismiss(GROUP);
    };
  };
}
