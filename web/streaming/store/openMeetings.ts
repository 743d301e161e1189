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

/** By meeting id; "" stands for a meeting without one. Null in pages that aren't told. */
export const connectedPlatformsAtom = atom<Readonly<Record<string, string>> | null>(null);
/** By meeting id; null for a meeting that the account has left. */
export const meetingWithRolesAtom = atom<ReadonlyMap<string, MeetingWithRole | null>>(new Map());

function mayPresentIn(meeting: MeetingWithRole | null | undefined): boolean | null {
  if (typeof meeting?.canPresent === "boolean") return meeting.canPresent;
  return meeting?.permissionRole === "admin" ? true : null;
}

/** The two atoms above are written through `streamingStoreActions`, and read nowhere else. */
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

export const clientNameOf = ({ client }: OpenMeeting): string =>
  client.charAt(0).toUpperCase() + client.slice(1);
