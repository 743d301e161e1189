import type { Table } from "../core/jsonTables";
import type { MeetingParts } from "./meetingArea";
import { RETURN_MS } from "./seats";

interface PinDeps extends Pick<MeetingParts, "channel" | "attendance" | "meetings" | "seats" | "streams"> {
  /** By meeting. */
  pins: Table<{ roomId: string; pinnedBy: string }>;
}

/** Keeps the presentation that each meeting has pinned for everybody. */
export function openPins({ pins, channel, attendance, meetings, seats, streams }: PinDeps) {
  let nextRefusal: string | undefined;

  const isListed = (meetingId: string, roomId: string) =>
    streams.inMeeting(meetingId).some((seat) => seat.roomId === roomId);
  const announce = (meetingId: string) => {
    for (const connection of attendance.connections(meetingId)) {
      connection.send("pin-room", pins.get(meetingId) ?? null);
    }
  };

  channel.on("pin-room", (connection, { roomId }) => {
    const { meetingId } = connection.query;
    const { id, kind } = connection.caller;
    const refuse = (error: string) => connection.send("pin-room-error", { error });
    if (!meetingId || !meetings.permissions(meetingId, { id, isGuest: kind === "guest" }).canPinStream) {
      return refuse("You don't have permission to pin in this meeting.");
    }
    if (!isListed(meetingId, roomId)) return refuse("Stream not found");
    const ordered = nextRefusal;
    nextRefusal = undefined;
    if (ordered) return refuse(ordered);
    pins.set(meetingId, { roomId, pinnedBy: id });
    announce(meetingId);
  });

  // Once for each connection, not with each stream list: that would undo the viewer's own choice.
  attendance.onArrive((meetingId, _participant, connection) => {
    const pin = pins.get(meetingId);
    if (pin) connection.send("pin-room", pin);
  });

  const check = (meetingId: string) => {
    const pin = pins.get(meetingId);
    if (!pin || isListed(meetingId, pin.roomId)) return;
    const next = streams.inMeeting(meetingId).find(({ formerRoomId }) => formerRoomId === pin.roomId);
    if (next) pins.set(meetingId, { ...pin, roomId: next.roomId });
    else if (seats.isReturning(pin.roomId)) return void setTimeout(check, RETURN_MS, meetingId).unref();
    else pins.delete(meetingId);
    announce(meetingId);
  };
  streams.onChange(check);

  return {
    refuseNext(error: string) {
      nextRefusal = error;
    },
  };
}
