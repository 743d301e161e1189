import { publisherEvents } from "../../../web/realtime/events/publisher";
import { type StreamEntry, streamEvents, type WatchAnswer } from "../../../web/realtime/events/streams";
import type { Connection, EventChannel } from "../channel/eventChannel";
import type { PageEvents } from "../channel/pageEvents";
import type { People } from "../people/people";
import type { Attendance } from "./attendance";
import type { MeetingBook } from "./meetingBook";
import type { Seat, SeatEnd, Seats } from "./seats";

interface StreamNeeds {
  channel: EventChannel;
  people: People;
  attendance: Attendance;
  meetings: MeetingBook;
  seats: Seats;
}

/** A heartbeat that was on its way when its presentation ended is no sign of a lost seat. */
const LATE_HEARTBEAT_MS = 3_000;

/** Brings each live presentation to the meetings that its presenter has open. */
export function openStreams({ channel, people, attendance, meetings, seats }: StreamNeeds) {
  /** Room to the meetings it is shown in. A meeting stays one when the presenter only reloads its page. */
  const links = new Map<string, Set<string>>();
  /** Which room a console's connection announced; tells its heartbeat from that of a newer presenter. */
  const announced = new WeakMap<Connection, string>();
  const endedAt = new Map<string, number>();
  const changeListeners: ((meetingId: string) => void)[] = [];
  const changed = (meetingIds: Iterable<string>) => {
    for (const meetingId of meetingIds) for (const listener of changeListeners) listener(meetingId);
  };

  const linksOf = (seat: Seat) => links.get(seat.roomId) ?? new Set<string>();
  const tellMeetings = <Event extends keyof PageEvents>(
    seat: Seat,
    event: Event,
    payload: PageEvents[Event],
  ) => {
    for (const meetingId of linksOf(seat)) {
      for (const connection of attendance.connections(meetingId)) connection.send(event, payload);
    }
  };
  /** The meetings' pages and the presenter's own, each once. */
  const tellAll = <Event extends keyof PageEvents>(seat: Seat, event: Event, payload: PageEvents[Event]) => {
    const concerned = new Set([...linksOf(seat)].flatMap((meetingId) => attendance.connections(meetingId)));
    for (const connection of channel.connections()) {
      if (connection.caller.id === seat.userId) concerned.add(connection);
    }
    for (const connection of concerned) connection.send(event, payload);
  };

  const entryOf = (seat: Seat, meetingId?: string): StreamEntry => {
    const person = people.get(seat.userId);
    const permissions = meetingId
      ? meetings.permissions(meetingId, { id: seat.userId, isGuest: false })
      : undefined;
    return {
      roomId: seat.roomId,
      userId: seat.userId,
      userName: person?.name ?? "",
      userEmail: person?.email ?? null,
      streamType: seat.streamType,
      permissionRole: permissions?.permissionRole ?? null,
      canPresent: permissions?.canPresent ?? true,
      colorTransfer: seat.colorTransfer ?? null,
      hdrPeakNits: seat.hdrPeakNits ?? null,
      forensicWatermarkEnabled: seat.forensicWatermarkEnabled,
      drmEnabled: seat.drmEnabled,
      sourceApp: seat.source,
      servers: [{ region: seat.server.region }],
      ...(seat.damOptions && {
        damMetadata: { assetId: seat.damOptions.assetId, damType: seat.damOptions.damType },
      }),
      ...(seat.mirisOptions && { mirisMetadata: { ...seat.mirisOptions } }),
      ...(seat.mediaInfo && { mediaInfo: seat.mediaInfo }),
    };
  };

  const link = (seat: Seat, meetingId: string): boolean => {
    const already = linksOf(seat);
    if (already.has(meetingId)) return false;
    if (!meetings.permissions(meetingId, { id: seat.userId, isGuest: false }).canPresent) {
      channel.sendTo(seat.userId, "stream-blocked", {
        publisherId: seat.userId,
        message: "You don't have permission to present in this meeting.",
      });
      return false;
    }
    links.set(seat.roomId, already.add(meetingId));
    return true;
  };

  const announce = (seat: Seat, meetingId: string) => {
    for (const connection of attendance.connections(meetingId)) {
      connection.send("stream-started", entryOf(seat, meetingId));
    }
    changed([meetingId]);
  };

  const liveSeat = (userId: string) => {
    const seat = seats.get(userId);
    return seat?.isLive ? seat : undefined;
  };

  const meetingsWithRole = (userId: string) =>
    attendance.meetingsOf(userId).map((meetingId) => ({
      meetingId,
      permissionRole: meetings.permissions(meetingId, { id: userId, isGuest: false }).permissionRole,
    }));

  const tellConsoles = <Event extends keyof PageEvents>(
    userId: string,
    event: Event,
    payload: PageEvents[Event],
  ) => {
    for (const connection of channel.connections()) {
      if (connection.caller.id === userId && connection.isDesktop) connection.send(event, payload);
    }
  };

  // ---- presenters

  channel.on("publisher-ready", publisherEvents.toService["publisher-ready"], (connection, payload) => {
    const seat = seats.get(connection.caller.id);
    if (!seat) return connection.send("publisher-ready-failed", { reason: "no_video_room" });
    Object.assign(seat, {
      isLive: true,
      colorTransfer: payload.colorTransfer,
      hdrPeakNits: payload.hdrPeakNits,
    });
    announced.set(connection, seat.roomId);
    seats.hear(seat.userId);
    for (const meetingId of attendance.meetingsOf(seat.userId)) link(seat, meetingId);
    for (const meetingId of linksOf(seat)) announce(seat, meetingId);
    tellConsoles(seat.userId, "stream-started", entryOf(seat));
  });

  channel.on("publisher-heartbeat", publisherEvents.toService["publisher-heartbeat"], (connection) => {
    const { id } = connection.caller;
    const seat = seats.get(id);
    const own = announced.get(connection) ?? (seat ? undefined : seats.formerRoom(id));
    if (seat && (!own || own === seat.roomId)) return void seats.hear(id);
    if (own && Date.now() - (endedAt.get(own) ?? 0) < LATE_HEARTBEAT_MS) return;
    announced.delete(connection);
    connection.send("publisher-ready-failed", { reason: "seat_lost", ...(own && { roomId: own }) });
  });

  channel.on(
    "publisher-source-update",
    publisherEvents.toService["publisher-source-update"],
    (connection, { colorTransfer, hdrPeakNits, mediaInfo }) => {
      const seat = seats.get(connection.caller.id);
      if (!seat) return;
      Object.assign(seat, { colorTransfer, hdrPeakNits }, mediaInfo && { mediaInfo });
      if (!seat.isLive) return;
      const update = { roomId: seat.roomId, colorTransfer, hdrPeakNits, ...(mediaInfo && { mediaInfo }) };
      tellMeetings(seat, "stream-info-updated", update);
    },
  );

  channel.on("switch-source", publisherEvents.toService["switch-source"], (connection, { sourceType }) => {
    const seat = liveSeat(connection.caller.id);
    if (!seat) return;
    seat.sourceType = sourceType ?? seat.sourceType;
    tellMeetings(seat, "switch-source", { roomId: seat.roomId, ...(sourceType && { sourceType }) });
  });

  channel.on("update-watermark", streamEvents.toService["update-watermark"], (connection, payload) => {
    const seat = seats.get(connection.caller.id);
    if (seat?.roomId !== payload.roomId) return;
    const { text, positionX, positionY, size } = payload;
    seat.watermark = text.trim() ? { text, position: { x: positionX, y: positionY }, size } : undefined;
    tellMeetings(seat, "watermark-updated", payload);
  });

  channel.on(
    "webrtc-playback-state",
    streamEvents.toService["webrtc-playback-state"],
    (connection, payload) => {
      const seat = seats.get(connection.caller.id);
      if (seat?.roomId !== payload.roomId) return;
      seat.playbackState = payload.cleared ? undefined : payload;
      if (!payload.persistOnly) tellMeetings(seat, "webrtc-playback-state", payload);
    },
  );

  seats.onEnd((seat: Seat, { reason, cause }: SeatEnd) => {
    endedAt.set(seat.roomId, Date.now());
    const stopped = { roomId: seat.roomId, publisherId: seat.userId, reason, ...(cause && { cause }) };
    tellAll(seat, "stream-stopped", stopped);
    if (reason === "superseded") {
      channel.sendTo(seat.userId, "stream-superseded", {
        oldRoomId: seat.roomId,
        ...(cause && { reason: cause }),
      });
    }
    if (reason === "seat-lost") {
      channel.sendTo(seat.userId, "publisher-ready-failed", { roomId: seat.roomId, reason: "seat_lost" });
    }
    const former = linksOf(seat);
    links.delete(seat.roomId);
    changed(former);
  });

  // ---- meetings and consoles that open and close

  attendance.onArrive((meetingId, participant, connection) => {
    tellConsoles(participant.id, "platform-update", { platform: participant.platform, meetingId });
    tellConsoles(participant.id, "meeting-permissions-update", {
      meetingWithRoles: meetingsWithRole(participant.id),
    });
    const seat = liveSeat(participant.id);
    if (!seat || !link(seat, meetingId)) return;
    announce(seat, meetingId);
    connection.send("stream-auto-linked", { userId: participant.id });
  });
  attendance.onLeave((meetingId, participant) => {
    tellConsoles(participant.id, "platform-update", { platform: "unknown", meetingId });
    tellConsoles(participant.id, "meeting-permissions-update", {
      meetingWithRoles: meetingsWithRole(participant.id),
    });
  });

  channel.onOpen((connection) => {
    if (!connection.isDesktop) return;
    const seat = liveSeat(connection.caller.id);
    connection.send("streams-sync", { type: "full", streams: seat ? [entryOf(seat)] : [] });
    for (const meetingId of attendance.meetingsOf(connection.caller.id)) {
      const platform = attendance.find(meetingId, connection.caller.id)?.platform ?? "web";
      connection.send("platform-update", { platform, meetingId });
    }
  });

  const inMeeting = (meetingId: string): Seat[] =>
    seats.all().filter((seat) => seat.isLive && linksOf(seat).has(meetingId));

  return {
    /** A presentation came to a meeting or left it. */
    onChange: (listener: (meetingId: string) => void) => void changeListeners.push(listener),
    inMeeting,
    entriesIn: (meetingId: string) => inMeeting(meetingId).map((seat) => entryOf(seat, meetingId)),
    ownEntry(userId: string) {
      const seat = liveSeat(userId);
      return seat && entryOf(seat);
    },
    meetingsWithRole,

    watchAnswer: (seat: Seat): WatchAnswer => ({
      roomId: seat.roomId,
      userId: seat.userId,
      pin: seat.pin,
      streamType: seat.streamType,
      server: seat.server,
      ...(seat.sourceType && { sourceType: seat.sourceType }),
      ...(seat.watermark && { watermark: seat.watermark }),
      ...(seat.playbackState && { webrtcPlaybackState: seat.playbackState }),
      ...(seat.damOptions && { damMetadata: { ...seat.damOptions } }),
      ...(seat.mirisOptions && { mirisMetadata: { ...seat.mirisOptions } }),
    }),

    /** After the right to present was withdrawn: away from this meeting, and to an end when no other is left. */
    withdraw(meetingId: string, userId: string) {
      const seat = seats.get(userId);
      const linked = seat && linksOf(seat);
      if (!seat || !linked?.has(meetingId)) return;
      if (linked.size === 1) {
        void seats.end(seat, { reason: "seat-released", cause: "present-revoked" });
        return;
      }
      linked.delete(meetingId);
      for (const connection of attendance.connections(meetingId)) {
        connection.send("stream-stopped", { roomId: seat.roomId, publisherId: userId });
      }
      changed([meetingId]);
    },
  };
}

export type Streams = ReturnType<typeof openStreams>;
