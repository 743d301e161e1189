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

  const announce = (meetingId: string) => {
    for (const connection of attendance.connections(meetingId)) {
      connection.send("pin-room", pins.get(meetingId) ?? null);
    }
  };

  channel.on("pin-room", (connection, { roomId }) => {
    const { meetingId } = connection.query;
    const refuse = (error: string) => connection.send("pin-room-error", { error });
    if (!meetingId || !meetings.rightsOf(connection).canPinStream) {
      return refuse("You don't have permission to pin in this meeting.");
    }
    if (!streams.shownTo(connection, roomId)) return refuse("Stream not found");
    const ordered = nextRefusal;
    nextRefusal = undefined;
    if (ordered) return refuse(ordered);
    pins.set(meetingId, { roomId, pinnedBy: connection.caller.id });
    announce(meetingId);
  });

  // Once for each connection, not with each stream list: that would undo the viewer's own choice.
  attendance.onArrive((meetingId, _participant, connection) => {
    const pin = pins.get(meetingId);
    if (pin) connection.send("pin-room", pin);
  });

  const check = (meetingId: string) => {
    const pin = pins.get(meetingId);
    const shown = streams.inMeeting(meetingId);
    if (!pin || shown.some(({ roomId }) => roomId === pin.roomId)) return;
    const next = shown.find(({ formerRoomId }) => formerRoomId === pin.roomId);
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
