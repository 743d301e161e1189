import { atom } from "../../stores/sharedStore";

/** A meeting that this account has open, in whichever program. */
export interface OpenMeeting {
  id: string;
  /** The meeting client, such as "zoom". Only the console is told; elsewhere it is "". */
  client: string;
  /** Null if the service hasn't said. */
  mayPresent: boolean | null;
  /** The presenter has left it, and it goes on seeing what they present. */
  isLeft: boolean;
}

/** As the service sends it, by event and in its response to the lock of the seat. */
export interface MeetingWithRole {
  meetingId: string;
  permissionRole?: unknown;
  canPresent?: unknown;
}

/* The next two are written through `streamingStoreActions`. What other files ask of them is derived here. */

/** By meeting id; "" stands for a meeting without one. Null in pages that aren't told. */
export const connectedPlatformsAtom = atom<Readonly<Record<string, string>> | null>(null);
/** By meeting id; null for a meeting that the account has left. */
export const meetingWithRolesAtom = atom<ReadonlyMap<string, MeetingWithRole | null>>(new Map());

/** @public */
export const meetingWithRolesAtomRead = atom((get) => get(meetingWithRolesAtom));

/** Where the account was found first, whether it may present there or not. */
export const firstConnectedPlatformAtom = atom((get) => {
  const [first] = Object.entries(get(connectedPlatformsAtom) ?? {});
  if (!first) return null;
  const [meetingId, platform] = first;
  return { platform, ...(meetingId && { meetingId }) };
});

function mayPresentIn(meeting: MeetingWithRole | null | undefined): boolean | null {
  if (typeof meeting?.canPresent === "boolean") return meeting.canPresent;
  return meeting?.permissionRole === "admin" ? true : null;
}

/** Why nobody sees what is presented, as long as no meeting is open. */
export const noMeetingReasonAtom = atom((get) => {
  const meetings = [...get(meetingWithRolesAtom).values()].filter((meeting) => meeting !== null);
  if (meetings.length === 0) return "You are not in any active meetings";
  return meetings.every((meeting) => mayPresentIn(meeting) === false)
    ? "You do not have permission to stream in any active meetings"
    : "Open a conferencing app to connect";
});

export const openMeetingsAtom = atom((get): readonly OpenMeeting[] => {
  const clients = get(connectedPlatformsAtom);
  const rights = get(meetingWithRolesAtom);
  const ids = clients ? Object.keys(clients) : [...rights.keys()].filter((id) => rights.get(id));
  return ids.map((id) => ({
    id,
    client: clients?.[id] ?? "",
    mayPresent: mayPresentIn(rights.get(id)),
    isLeft: rights.get(id) === null,
  }));
});

/** Those that would see a presentation. Empty if the account may present in none of them. */
export const reachableMeetingsAtom = atom((get) =>
  get(openMeetingsAtom).filter(({ mayPresent }) => mayPresent !== false),
);

export const clientNameOf = ({ client }: Pick<OpenMeeting, "client">): string =>
  client.charAt(0).toUpperCase() + client.slice(1);
