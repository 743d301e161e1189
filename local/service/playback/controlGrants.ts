/*
 * Decides who may steer a room's playback: its presenter, a meeting admin, or a viewer to whom an
 * admin granted it. A viewer's request is stored with the room and sent to the meeting's admins; a
 * decision removes it, records a grant if allowed, and is announced to the requester and the
 * admins. Sync gives a connection the present state. Requests and grants last while the room is
 * live in at most one meeting, and stream changes and ending seats clear them.
 */
import { randomUUID } from "node:crypto";
import type {
  PlaybackControlDecision,
  PlaybackControlReply,
  PlaybackControlRequest,
} from "../../../web/realtime/events/playbackControl";
import type { Connection, EventChannel } from "../channel/eventChannel";
import type { Table } from "../core/jsonTables";
import type { Meetings } from "../meeting/meetingArea";
import type { Seat } from "../meeting/seats";

interface RoomControl {
  /** The one meeting that showed the room when it was asked for. */
  meetingId: string;
  /** The latest of each person. */
  requests: PlaybackControlRequest[];
  /** Ids of those who may. */
  granted: string[];
}

const refused = (reason: string): PlaybackControlReply => ({ ok: false, reason });

/** Viewers' requests for control of a room's playback, and the grants that admins give. */
export function openControlGrants(
  rooms: Table<RoomControl>,
  channel: EventChannel,
  { seats, streams, attendance, book }: Meetings,
) {
  // A seat shown nowhere counts as available too; two meetings or more make it unavailable.
  const isAvailable = ({ shownIn }: Seat) => shownIn.length <= 1;
  /** Rooms of which the meetings were told that they are live in more than one. */
  const unavailable = new Set(seats.all().flatMap((seat) => (isAvailable(seat) ? [] : seat.roomId)));

  const meetingOf = ({ query }: Connection) => query.meetingId ?? "";
  const isAdmin = (connection: Connection) => book.rightsOf(connection).permissionRole === "admin";
  const hasGrant = ({ caller }: Connection, roomId: string) =>
    rooms.get(roomId)?.granted.includes(caller.id) === true;
  // The seat's holder and admins pass without a stored grant, so clearing a room takes control
  // from granted viewers alone.
  const mayControl = (connection: Connection, seat: Seat) =>
    connection.caller.id === seat.userId || isAdmin(connection) || hasGrant(connection, seat.roomId);

  function clearRoom(roomId: string): void {
    rooms.delete(roomId);
  }

  seats.onEnd(({ roomId }) => {
    clearRoom(roomId);
    unavailable.delete(roomId);
  });

  // One meeting's admin must not hand out control of what another meeting watches.
  streams.onChange(() => {
    // The change does not say which seat it concerns, so they are all compared with what was last
    // announced.
    for (const seat of seats.all()) {
      const { roomId } = seat;
      const available = isAvailable(seat);
      // Set.delete is true just when the room was in the set. A room that stays available is thus
      // skipped, and one that becomes available again is announced once.
      if (available && !unavailable.delete(roomId)) continue;
      if (!available) {
        unavailable.add(roomId);
        // Grants do not come back when the room returns to one meeting; viewers have to ask again.
        clearRoom(roomId);
      }
      streams.tellMeetings(seat, "playback-control-availability", { roomId, available });
    }
  });

  function ask(connection: Connection, roomId: string): PlaybackControlReply {
    const { caller } = connection;
    const meetingId = meetingOf(connection);
    // Undefined if the room is not shown to this connection, which also stops requests from people
    // in other meetings.
    const seat = streams.shownTo(connection, roomId);
    if (caller.kind === "guest") return refused("forbidden");
    if (!seat) return refused("stream_gone");
    // Keeps admins, the presenter and viewers with a grant from filing a request that has nothing
    // to decide.
    if (mayControl(connection, seat)) return refused("already_allowed");
    if (unavailable.has(roomId)) return refused("multi_meeting");

    const request = {
      requestId: randomUUID(),
      roomId,
      userId: caller.id,
      userName: caller.name,
      publisherName: streams.ownEntry(seat.userId)?.userName ?? undefined,
      at: Date.now(),
    };
    const room = rooms.get(roomId) ?? { meetingId, requests: [], granted: [] };
    // Asking again replaces the person's earlier request. A decision that still carries the old
    // requestId then gets "already_handled".
    room.requests = [...room.requests.filter(({ userId }) => userId !== caller.id), request];
    rooms.set(roomId, room);
    for (const admin of attendance.connections(meetingId).filter(isAdmin)) {
      admin.send("playback-control-request", request);
    }
    return { ok: true };
  }

  function decide(
    connection: Connection,
    resolution: Pick<PlaybackControlRequest, "requestId" | "roomId" | "userId"> & {
      decision: PlaybackControlDecision;
    },
  ): PlaybackControlReply {
    const { requestId, roomId, userId, decision } = resolution;
    if (!isAdmin(connection)) return refused("forbidden");
    if (!streams.shownTo(connection, roomId)) return refused("stream_gone");
    if (unavailable.has(roomId)) return refused("multi_meeting");
    const room = rooms.get(roomId);
    // The id and the person must both match, so a decision cannot grant control to someone other
    // than the one who asked.
    const isPending = room?.requests.some((one) => one.requestId === requestId && one.userId === userId);
    if (!room || !isPending) return refused("already_handled");

    // Removed whichever way it was decided, so a second admin's answer is refused. After a decline
    // the viewer may ask again.
    room.requests = room.requests.filter((one) => one.requestId !== requestId);
    if (decision === "allow") room.granted.push(userId);
    rooms.set(roomId, room);
    // Goes to the requester's connections in the meeting and to the admins, whose pending lists
    // would otherwise keep the request.
    for (const other of attendance.connections(room.meetingId)) {
      if (other.caller.id === userId || isAdmin(other))
        other.send("playback-control-request-resolved", resolution);
    }
    return { ok: true };
  }

  // For a page that has just connected or lost track. Pending requests go to admins, while granted
  // lists stored grants and leaves out control held as presenter or admin.
  function sync(connection: Connection): PlaybackControlReply {
    const roomIds = streams.inMeeting(meetingOf(connection)).map(({ roomId }) => roomId);
    const requestsOf = (roomId: string) => rooms.get(roomId)?.requests ?? [];
    return {
      ok: true,
      pending: isAdmin(connection) ? roomIds.flatMap(requestsOf) : [],
      granted: roomIds.filter((roomId) => hasGrant(connection, roomId)),
      unavailable: roomIds.filter((roomId) => unavailable.has(roomId)),
    };
  }

  channel.on("playback-control-request", (from, { roomId }, reply) => reply(ask(from, roomId)));
  channel.on("playback-control-decision", (from, resolution, reply) => reply(decide(from, resolution)));
  channel.on("playback-control-sync", (from, _, reply) => reply(sync(from)));

  return { mayControl, clearRoom };
}
