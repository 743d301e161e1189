import { useEffect } from "react";
import { isPresentationShownAtom } from "../../stores/presentation";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { openMeetingsAtom } from "../../streaming/store/openMeetings";
import { tellWhatOthersSee } from "../../streaming/store/othersSee";

/** A meeting that is just being loaded needs some seconds. */
const GRACE_MS = 5_000;

const othersSeeAtom = atom((get) => {
  const meetings = get(openMeetingsAtom);
  if (!get(isPresentationShownAtom) || meetings.some(({ isLeft }) => !isLeft)) return null;
  return meetings.length === 0 ? "nothing" : "it still";
});

/** Tells a presenter who is in no meeting. Without a connection the page knows of none. */
export function useUnseenNotice(isConnected: boolean): void {
  const seen = useAtomValue(othersSeeAtom);
  useEffect(() => {
    if (!isConnected || !seen) return;
    const timer = setTimeout(() => tellWhatOthersSee(seen), GRACE_MS);
    return () => {
      clearTimeout(timer);
      tellWhatOthersSee(null);
    };
  }, [isConnected, seen]);
}
