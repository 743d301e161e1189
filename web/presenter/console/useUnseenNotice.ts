import { useEffect } from "react";
import { userAtom } from "../../stores/identityState";
import { isPresentationShownAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { openMeetingsAtom } from "../../streaming/store/openMeetings";
import { toast } from "../../ui/toast";

/** A meeting that is just being loaded needs some seconds. */
const GRACE_MS = 5_000;
const NOTICE = { group: "live-to-nobody", autoClose: false } as const;

/** Many join their meeting as a guest, or with another address, and a presentation is shown only where its account is. */
export const accountHint = (email: string | undefined) =>
  `sign in there ${email ? `as ${email}` : "with the same account"}.`;
export const meetingHint = (email: string | undefined) =>
  `Open Quorvane in your meeting, and ${accountHint(email)}`;

/** Tells a presenter whom no meeting shows. Without a connection the page knows of no meeting. */
export function useUnseenNotice(isConnected: boolean): void {
  const isShown = useAtomValue(isPresentationShownAtom);
  const meetings = useAtomValue(openMeetingsAtom);
  const email = useAtomValue(userAtom)?.email;
  const isUnseen = isConnected && isShown && meetings.length === 0;
  useEffect(() => {
    if (!isUnseen) return;
    const timer = setTimeout(
      () => toast.warning("Nobody can see your presentation yet", meetingHint(email), NOTICE),
      GRACE_MS,
    );
    return () => {
      clearTimeout(timer);
      toast.dismiss(NOTICE.group);
    };
  }, [isUnseen, email]);
}
