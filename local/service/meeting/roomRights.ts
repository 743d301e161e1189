import type { Connection } from "../channel/eventChannel";
import type { MeetingParts } from "./meetingArea";
import type { Seat } from "./seats";

type RightsDeps = Pick<MeetingParts, "meetings" | "streams" | "watching">;

/** What a page may do with a presentation that it names. */
export function openRoomRights({ meetings, streams, watching }: RightsDeps) {
  return {
    /** The presentation in that room; undefined unless this page may watch it. */
    watchable(connection: Connection, roomId: string | undefined): Seat | undefined {
      const seat = streams
        .inMeeting(connection.query.meetingId ?? "")
        .find((candidate) => candidate.roomId === roomId);
      return seat && !watching.refusalFor(connection, seat) ? seat : undefined;
    },
    mayDraw({ caller: { id, kind }, query }: Connection): boolean {
      return meetings.permissions(query.meetingId ?? "", { id, isGuest: kind === "guest" }).canDraw;
    },
  };
}

export type RoomRights = ReturnType<typeof openRoomRights>;
