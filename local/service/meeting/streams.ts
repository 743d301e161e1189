import type { PageEvents } from "../../../web/realtime/events/eventTables";
import type { WatchAnswer } from "../../../web/realtime/events/streams";
import type { Connection } from "../channel/eventChannel";
import { notifyAll } from "../core/listeners";
import type { MeetingParts } from "./meetingArea";
import type { Seat, SeatEnd } from "./seats";

type StreamDeps = Pick<MeetingParts, "channel" | "people" | "attendance" | "meetings" | "seats">;

/** Brings each live presentation to the meetings that its presenter has open. */
export function openStreams({ channel, people, attendance, meetings, seats }: StreamDeps) {
  const changeListeners: ((meetingId: string) => void)[] = [];
  const describers: ((seat: Seat) => Partial<WatchAnswer> | undefined)[] = [];
  const changed = (meetingIds: Iterable<string>) => {
    for (const meetingId of meetingIds) notifyAll(changeListeners, meetingId);
  };

  const tellMeetings = <Event extends keyof PageEvents>(
    seat: Seat,
    event: Event,
    payload: PageEvents[Event],
  ) => {
    for (const meetingId of seat.shownIn) {
      for (const connection of attendance.connections(meetingId)) connection.send(event, payload);
    }
  };
  /** The meetings' pages and the presenter's own, each once. */
  const audienceOf = (seat: Seat): Set<Connection> =>
    new Set([
      ...[...seat.shownIn].flatMap((meetingId) => attendance.connections(meetingId)),
      ...channel.connections().filter(({ caller }) => caller.id === seat.userId),
    ]);

  const entryOf = (seat: Seat, meetingId?: string): PageEvents["stream-started"] => {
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
    if (seat.shownIn.includes(meetingId)) return false;
    if (!meetings.permissions(meetingId, { id: seat.userId, isGuest: false }).canPresent) {
      channel.sendTo(seat.userId, "stream-blocked", {
        publisherId: seat.userId,
        message: "You don't have permission to present in this meeting.",
      });
      return false;
    }
    seat.shownIn.push(meetingId);
    seats.save(seat);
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

  seats.onEnd((seat: Seat, { reason, cause }: SeatEnd) => {
    const stopped = { roomId: seat.roomId, publisherId: seat.userId, reason, ...(cause && { cause }) };
    // Viewers who wait for a stream that isn't announced yet still see the last frame of the one that it replaces.
    const shownIn = seat.isLive ? seat.shownIn : attendance.meetingsOf(seat.userId);
    for (const connection of audienceOf({ ...seat, shownIn })) connection.send("stream-stopped", stopped);
    if (reason === "superseded") {
      channel.sendTo(seat.userId, "stream-superseded", {
        oldRoomId: seat.roomId,
        ...(cause && { reason: cause }),
      });
    }
    if (reason === "seat-lost") {
      channel.sendTo(seat.userId, "publisher-ready-failed", { roomId: seat.roomId, reason: "seat_lost" });
    }
    changed(seat.shownIn);
  });

  /** Whether somebody's running presentation came to the meeting just now. */
  const bringToMeeting = (userId: string, meetingId: string): boolean => {
    const seat = liveSeat(userId);
    if (!seat || !link(seat, meetingId)) return false;
    announce(seat, meetingId);
    return true;
  };

  attendance.onArrive((meetingId, { id }, connection) => {
    if (bringToMeeting(id, meetingId)) connection.send("stream-auto-linked", { userId: id });
  });

  const inMeeting = (meetingId: string): Seat[] =>
    seats.all().filter((seat) => seat.isLive && seat.shownIn.includes(meetingId));

  return {
    /** A presentation came to a meeting or left it. */
    onChange: (listener: (meetingId: string) => void) => void changeListeners.push(listener),
    inMeeting,
    /** The presentation in that room, if the page's meeting shows it. */
    shownTo: ({ query }: Connection, roomId: string | undefined) =>
      inMeeting(query.meetingId ?? "").find((seat) => seat.roomId === roomId),
    entriesIn: (meetingId: string) => inMeeting(meetingId).map((seat) => entryOf(seat, meetingId)),
    ownEntry(userId: string) {
      const seat = liveSeat(userId);
      return seat && entryOf(seat);
    },

    meetingsSeeing: (userId: string): readonly string[] => liveSeat(userId)?.shownIn ?? [],

    /** From now on the meetings that its presenter has open know of it. */
    bringToMeetings(seat: Seat) {
      for (const meetingId of attendance.meetingsOf(seat.userId)) link(seat, meetingId);
      for (const meetingId of seat.shownIn) announce(seat, meetingId);
    },
    bringToMeeting,
    tellMeetings,
    audienceOf,

    /** Lets another area add what it knows of a presentation, such as the URLs of a file. */
    addToWatchAnswers: (describe: (typeof describers)[number]) => void describers.push(describe),
    watchAnswer: (seat: Seat): WatchAnswer => ({
      roomId: seat.roomId,
      userId: seat.userId,
      pin: seat.pin,
      streamType: seat.streamType,
      server: seat.server,
      ...(seat.sourceType && { sourceType: seat.sourceType }),
      ...(seat.watermark && { watermark: seat.watermark }),
      ...(seat.playbackState && { webrtcPlaybackState: seat.playbackState }),
      ...(seat.mirisOptions && { mirisMetadata: { ...seat.mirisOptions } }),
      ...Object.assign({}, ...describers.map((describe) => describe(seat))),
    }),

    /** After the right to present was withdrawn: away from this meeting, and to an end when no other is left. */
    withdraw(meetingId: string, userId: string) {
      const seat = seats.get(userId);
      if (!seat?.shownIn.includes(meetingId)) return;
      if (seat.shownIn.length === 1) {
        seats.end(seat, { reason: "seat-released", cause: "present-revoked" });
        return;
      }
      seat.shownIn = seat.shownIn.filter((other) => other !== meetingId);
      seats.save(seat);
      for (const connection of attendance.connections(meetingId)) {
        connection.send("stream-stopped", { roomId: seat.roomId, publisherId: userId });
      }
      changed([meetingId]);
    },
  };
}

export type Streams = ReturnType<typeof openStreams>;
