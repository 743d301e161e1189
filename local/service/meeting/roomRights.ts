import type { Connection } from "../channel/eventChannel";
import type { MeetingBook } from "./meetingBook";
import type { Seat } from "./seats";
import type { Streams } from "./streams";
import type { openWatching } from "./watching";

interface RightsDeps {
  meetings: MeetingBook;
  streams: Streams;
  watching: ReturnType<typeof openWatching>;
}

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
