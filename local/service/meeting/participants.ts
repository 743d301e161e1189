import type { PageOf, ParticipantsPage } from "../../../web/api/meetingApi";
import type { PageEvents } from "../../../web/realtime/events/eventTables";
import type { JoinedParticipant, PermissionEntry } from "../../../web/realtime/events/participants";
import type { Participant } from "./attendance";
import type { MeetingParts } from "./meetingArea";

/** Arrivals of this time travel together: a meeting often begins for everybody at once. */
const BATCH_MS = 250;
/** Larger meetings hear only how many there are. */
const NAMED_UP_TO = 50;
const DEFAULT_PAGE = 10;
const LARGEST_PAGE = 50;
const REGION = "us-east-1";

/** Somebody in the host meeting who has not opened the application there. */
export interface AwaitedPerson {
  participantUUID: string;
  screenName: string;
  isGuest: boolean;
  role: string;
}

export interface ParticipantQuery {
  pType: "publisher" | "viewer" | "awaiting" | "all";
  search: string;
  limit: number;
  offset: number;
}

interface Batch {
  joined: Participant[];
  left: string[];
}

type ParticipantDeps = Pick<MeetingParts, "attendance" | "meetings" | "streams" | "consoles">;

export function openParticipants({ attendance, meetings, streams, consoles }: ParticipantDeps) {
  const sequences = new Map<string, number>();
  const batches = new Map<string, Batch>();
  const hostMeetings = new Map<string, AwaitedPerson[]>();

  const tell = <Event extends keyof PageEvents>(
    meetingId: string,
    event: Event,
    payload: PageEvents[Event],
  ) => {
    for (const connection of attendance.connections(meetingId)) connection.send(event, payload);
  };

  const recordOf = (meetingId: string, person: Participant): JoinedParticipant => ({
    id: person.id,
    name: person.name,
    isGuest: person.isGuest,
    region: REGION,
    ...(person.operatingSystem && { operatingSystem: person.operatingSystem }),
    ...(person.deviceType && { deviceType: person.deviceType }),
    ...(person.platformUserId && { platformUserId: person.platformUserId }),
    ...meetings.permissions(meetingId, person),
  });

  const awaited = (meetingId: string) => {
    const here = new Set(attendance.participants(meetingId).map((person) => person.platformUserId));
    return (hostMeetings.get(meetingId) ?? []).filter((person) => !here.has(person.participantUUID));
  };
  const presenterIds = (meetingId: string) =>
    new Set(streams.inMeeting(meetingId).map((seat) => seat.userId));
  const viewers = (meetingId: string) => {
    const presenters = presenterIds(meetingId);
    return attendance.participants(meetingId).filter((person) => !presenters.has(person.id));
  };

  const countsOf = (meetingId: string) => ({
    count: viewers(meetingId).length,
    awaitingCount: awaited(meetingId).length,
  });
  const tellCounts = (meetingId: string) =>
    tell(meetingId, "participants-batch", { ...countsOf(meetingId), changed: true });

  const inBatch = (meetingId: string, add: (batch: Batch) => void) => {
    let batch = batches.get(meetingId);
    if (!batch) {
      batch = { joined: [], left: [] };
      batches.set(meetingId, batch);
      setTimeout(() => sendBatch(meetingId), BATCH_MS).unref();
    }
    add(batch);
  };
  const sendBatch = (meetingId: string) => {
    const { joined, left } = batches.get(meetingId) ?? { joined: [], left: [] };
    batches.delete(meetingId);
    if (attendance.participants(meetingId).length > NAMED_UP_TO) return tellCounts(meetingId);
    const presenters = presenterIds(meetingId);
    const arrived = joined.filter((person) => !presenters.has(person.id));
    if (arrived.length + left.length === 0) return;
    tell(meetingId, "participants-batch", {
      joined: arrived.map((person) => recordOf(meetingId, person)),
      left: left.map((participantId) => ({ participantId })),
    });
    // Otherwise a client that fetched the list after they joined would count them twice.
    tell(meetingId, "participants-batch", countsOf(meetingId));
  };

  attendance.onArrive((meetingId, person, connection, isNewcomer) => {
    connection.send("meeting-joined", {});
    const own = { id: person.id, ...meetings.permissions(meetingId, person) };
    connection.send("permissions-update", { seq: sequences.get(meetingId) ?? 0, viewers: [own] });
    if (isNewcomer) inBatch(meetingId, (batch) => batch.joined.push(person));
  });
  attendance.onLeave((meetingId, person) => inBatch(meetingId, (batch) => batch.left.push(person.id)));

  return {
    tellCounts,

    /** Broadcasts permission changes, naming only participants whose permissions really changed. */
    applyChange(meetingId: string, change: () => void) {
      const people = attendance.participants(meetingId);
      const before = new Map(people.map((one) => [one.id, meetings.permissions(meetingId, one)]));
      change();
      // Also of presenters who have closed the meeting's page.
      for (const { userId } of streams.inMeeting(meetingId)) {
        const { canPresent } = meetings.permissions(meetingId, { id: userId, isGuest: false });
        if (!canPresent) streams.withdraw(meetingId, userId);
      }
      const changed = people.flatMap((one): PermissionEntry[] => {
        const now = meetings.permissions(meetingId, one);
        const had = before.get(one.id);
        if (!had?.canPresent && now.canPresent) streams.bringToMeeting(one.id, meetingId);
        return JSON.stringify(had) === JSON.stringify(now) ? [] : [{ id: one.id, ...now }];
      });
      if (changed.length === 0) return;
      for (const { id } of changed) consoles.tellMeetings(id);
      const presenters = presenterIds(meetingId);
      const seq = (sequences.get(meetingId) ?? 0) + 1;
      sequences.set(meetingId, seq);
      tell(meetingId, "permissions-update", {
        seq,
        publishers: changed.filter((one) => presenters.has(one.id)),
        viewers: changed.filter((one) => !presenters.has(one.id)),
      });
    },

    /** Who is in the host meeting, such as Zoom's, whether or not they are here too. */
    setHostMeeting(meetingId: string, people: AwaitedPerson[]) {
      hostMeetings.set(meetingId, people);
      tellCounts(meetingId);
    },

    list(meetingId: string, { pType, search, limit, offset }: ParticipantQuery): ParticipantsPage {
      const wanted = search.trim().toLowerCase();
      const size = Math.min(limit || DEFAULT_PAGE, LARGEST_PAGE);
      const page = <Entry>(kind: string, all: Entry[], nameOf: (one: Entry) => string): PageOf<Entry> => {
        if (pType !== "all" && pType !== kind) return { data: [], total: 0 };
        const found = all.filter((one) => nameOf(one).toLowerCase().includes(wanted));
        return { data: found.slice(offset, offset + size), total: found.length };
      };
      const presenters = streams.entriesIn(meetingId).map((stream) => {
        const person = attendance.find(meetingId, stream.userId);
        const record = person ? recordOf(meetingId, person) : { id: stream.userId, name: stream.userName };
        const { streamType, servers, permissionRole, canPresent } = stream;
        return { permissionRole, canPresent, ...record, streamType, servers };
      });
      const watching = viewers(meetingId).map((person) => recordOf(meetingId, person));
      return {
        publishers: page("publisher", presenters, ({ name }) => name ?? ""),
        viewers: page("viewer", watching, ({ name }) => name ?? ""),
        awaiting: page("awaiting", awaited(meetingId), ({ screenName }) => screenName),
      };
    },
  };
}
