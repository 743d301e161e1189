import type { Connection, EventChannel } from "../channel/eventChannel";
import { notifyAll } from "../core/listeners";

/** Grace period for a reload: the participant's leaving is announced only after it. */
const LEAVE_GRACE_MS = 1_500;

export interface Participant {
  id: string;
  name: string;
  isGuest: boolean;
  platform: string;
  platformUserId?: string;
  deviceType?: string;
  operatingSystem?: string;
}

interface Seat {
  participant: Participant;
  connections: Set<Connection>;
  leaving?: NodeJS.Timeout;
}

/** Who has which meeting open. One person counts once, whatever number of pages they have. */
export function openAttendance(channel: EventChannel) {
  const meetings = new Map<string, Map<string, Seat>>();
  const arrivals: ((
    meetingId: string,
    participant: Participant,
    connection: Connection,
    isNewcomer: boolean,
  ) => void)[] = [];
  const departures: ((meetingId: string, participant: Participant) => void)[] = [];

  channel.onOpen((connection) => {
    const { meetingId } = connection.query;
    if (!meetingId) return;
    const people = meetings.get(meetingId) ?? new Map<string, Seat>();
    meetings.set(meetingId, people);
    const participant = participantOf(connection);
    const held = people.get(participant.id);
    const seat = held ?? { participant, connections: new Set() };
    clearTimeout(seat.leaving);
    seat.participant = participant;
    seat.connections.add(connection);
    people.set(participant.id, seat);
    notifyAll(arrivals, meetingId, participant, connection, held === undefined);
  });

  channel.onClose((connection) => {
    const { meetingId } = connection.query;
    const people = meetingId ? meetings.get(meetingId) : undefined;
    const seat = people?.get(connection.caller.id);
    if (!meetingId || !people || !seat?.connections.delete(connection) || seat.connections.size > 0) return;
    seat.leaving = setTimeout(() => {
      people.delete(seat.participant.id);
      if (people.size === 0) meetings.delete(meetingId);
      notifyAll(departures, meetingId, seat.participant);
    }, LEAVE_GRACE_MS);
    seat.leaving.unref();
  });

  channel.on("update-platform-user-id", (connection, { platformUserId }) => {
    const seat = meetings.get(connection.query.meetingId ?? "")?.get(connection.caller.id);
    if (seat) seat.participant = { ...seat.participant, platformUserId };
  });

  return {
    /**
     * Called for each page that opens the meeting, also for the second of one person, who is no newcomer
     * then.
     */
    onArrive: (listener: (typeof arrivals)[number]) => void arrivals.push(listener),
    onLeave: (listener: (typeof departures)[number]) => void departures.push(listener),
    participants: (meetingId: string): Participant[] =>
      [...(meetings.get(meetingId)?.values() ?? [])].map((seat) => seat.participant),
    find: (meetingId: string, id: string) => meetings.get(meetingId)?.get(id)?.participant,
    meetingsOf: (id: string): string[] =>
      [...meetings].flatMap(([meetingId, people]) => (people.has(id) ? [meetingId] : [])),
    connections: (meetingId: string): Connection[] =>
      [...(meetings.get(meetingId)?.values() ?? [])].flatMap((seat) => [...seat.connections]),
  };
}

export type Attendance = ReturnType<typeof openAttendance>;

function participantOf({ caller, query }: Connection): Participant {
  return {
    id: caller.id,
    name: caller.name,
    isGuest: caller.kind === "guest",
    platform: query.platform ?? "web",
    platformUserId: query.platformUserId,
    deviceType: query.deviceType,
    operatingSystem: query.operatingSystem,
  };
}
