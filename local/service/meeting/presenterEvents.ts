import type { Connection } from "../channel/eventChannel";
import type { MeetingParts } from "./meetingArea";

/** A heartbeat that was on its way when its presentation ended is no sign of a lost seat. */
const LATE_HEARTBEAT_MS = 3_000;

type PresenterDeps = Pick<MeetingParts, "channel" | "seats" | "streams" | "consoles">;

/** Handles presenters' events about their stream. Only the seat holder's are accepted. */
export function handlePresenterEvents({ channel, seats, streams, consoles }: PresenterDeps) {
  const { tellMeetings } = streams;
  /** The room that a connection announced; distinguishes its heartbeat from a newer presenter's. */
  const announced = new WeakMap<Connection, string>();
  const endedAt = new Map<string, number>();
  seats.onEnd((seat) => endedAt.set(seat.roomId, Date.now()));

  channel.on("publisher-ready", (connection, payload) => {
    const seat = seats.get(connection.caller.id);
    if (!seat) return connection.send("publisher-ready-failed", { reason: "no_video_room" });
    Object.assign(seat, {
      isLive: true,
      connectionId: connection.id,
      colorTransfer: payload.colorTransfer,
      hdrPeakNits: payload.hdrPeakNits,
    });
    seats.save(seat);
    announced.set(connection, seat.roomId);
    seats.hear(seat.userId, connection.id);
    streams.bringToMeetings(seat);
    consoles.tellStarted(seat.userId);
  });

  channel.on("publisher-heartbeat", (connection) => {
    const { id } = connection.caller;
    const seat = seats.get(id);
    const own = announced.get(connection) ?? (seat ? undefined : seats.formerRoom(id));
    if (seat && (!own || own === seat.roomId)) return void seats.hear(id, connection.id);
    if (own && Date.now() - (endedAt.get(own) ?? 0) < LATE_HEARTBEAT_MS) return;
    announced.delete(connection);
    connection.send("publisher-ready-failed", { reason: "seat_lost", ...(own && { roomId: own }) });
  });

  channel.on("publisher-source-update", (connection, { colorTransfer, hdrPeakNits, mediaInfo }) => {
    const seat = seats.get(connection.caller.id);
    if (!seat) return;
    Object.assign(seat, { colorTransfer, hdrPeakNits }, mediaInfo && { mediaInfo });
    seats.save(seat);
    if (!seat.isLive) return;
    const update = { roomId: seat.roomId, colorTransfer, hdrPeakNits, ...(mediaInfo && { mediaInfo }) };
    tellMeetings(seat, "stream-info-updated", update);
  });

  channel.on("switch-source", (connection, { sourceType }) => {
    const seat = seats.get(connection.caller.id);
    if (!seat?.isLive) return;
    seat.sourceType = sourceType ?? seat.sourceType;
    seats.save(seat);
    tellMeetings(seat, "switch-source", { roomId: seat.roomId, ...(sourceType && { sourceType }) });
  });

  channel.on("update-watermark", (connection, payload) => {
    const seat = seats.get(connection.caller.id);
    if (seat?.roomId !== payload.roomId) return;
    const { text, positionX, positionY, size } = payload;
    seat.watermark = text.trim() ? { text, position: { x: positionX, y: positionY }, size } : undefined;
    seats.save(seat);
    tellMeetings(seat, "watermark-updated", payload);
  });
}
