import { isPresentationShownAtom } from "../../stores/presentation";
import { atom, sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { clientNameOf, type OpenMeeting, reachableMeetingsAtom } from "./openMeetings";

export const describeMeeting = (meeting: OpenMeeting): string =>
  [clientNameOf(meeting), meeting.id && `“${meeting.id}”`].filter(Boolean).join(" ");

/** The presenter looks at what they present, not at this page. */
const SEVERAL_MEETINGS = { group: "several-meetings", autoClose: false } as const;

const NONE: ReadonlyMap<string, string> = new Map();
const meetingsShownInAtom = atom((get) =>
  get(isPresentationShownAtom)
    ? new Map(get(reachableMeetingsAtom).map((meeting) => [meeting.id, describeMeeting(meeting)]))
    : NONE,
);

/** A meeting that is still open in a forgotten tab would see the next client's film. Returns the unsubscribe function. */
export function warnOfSeveralMeetings(): () => void {
  let known = NONE;
  return sharedStore.sub(meetingsShownInAtom, () => {
    const meetings = sharedStore.get(meetingsShownInAtom);
    const isAnotherOne = [...meetings.keys()].some((id) => !known.has(id));
    // The list is empty for a moment while the page has no connection.
    const isShown = sharedStore.get(isPresentationShownAtom);
    known = isShown ? new Map([...known, ...meetings]) : NONE;
    if (!isShown || meetings.size === 1) toast.dismiss(SEVERAL_MEETINGS.group);
    if (meetings.size < 2 || !isAnotherOne) return;
    const title = `Your presentation can be seen in ${meetings.size} meetings`;
    toast.warning(title, [...meetings.values()].join(", "), SEVERAL_MEETINGS);
  });
}
