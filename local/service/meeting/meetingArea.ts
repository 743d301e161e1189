import { notFound, Refusal } from "../core/refusal";
import type { Caller } from "../people/sessions";
import { ingestPathOf, screensharePathOf } from "../screenshares/sharePaths";
import type { Service } from "../service";
import { type Attendance, openAttendance } from "./attendance";
import { type Consoles, openConsoles } from "./consoles";
import { handleDrawingEvents } from "./drawings";
import { openForensicWatermarks } from "./forensicWatermark";
import { type MeetingBook, openMeetingBook } from "./meetingBook";
import { openParticipants } from "./participants";
import { openPins } from "./pins";
import { handlePresenterEvents } from "./presenterEvents";
import { openSeats, type Seat, type Seats } from "./seats";
import { openStreams, type Streams } from "./streams";
import { openWatching } from "./watching";

/** What the parts of a meeting use of each other and of the service. */
export interface MeetingParts extends Pick<Service, "channel" | "people" | "workspaces" | "gateway"> {
  attendance: Attendance;
  meetings: MeetingBook;
  seats: Seats;
  streams: Streams;
  consoles: Consoles;
  watching: ReturnType<typeof openWatching>;
}

type MeetingDeps = Pick<Service, "tables" | "channel" | "people" | "workspaces" | "files" | "gateway">;

export function openMeetings({ tables, channel, people, workspaces, files, gateway }: MeetingDeps) {
  const book = openMeetingBook(tables);
  const attendance = openAttendance(channel);
  // Before anybody asks what the newcomer may do: the first one becomes the admin.
  attendance.onArrive((meetingId, person) => book.enter(meetingId, person));
  const seats = openSeats({ seats: tables.table("seats"), gateway });
  const streams = openStreams({ channel, people, attendance, meetings: book, seats });
  const consoles = openConsoles({ channel, attendance, meetings: book, seats, streams });
  handlePresenterEvents({ channel, seats, streams, consoles });
  const participants = openParticipants({ attendance, meetings: book, streams, consoles });
  streams.onChange((meetingId) => participants.tellCounts(meetingId));
  const watching = openWatching({
    channel,
    workspaces,
    attendance,
    meetings: book,
    seats,
    streams,
    gateway,
  });
  handleDrawingEvents({
    kept: tables.table("drawings"),
    seats,
    channel,
    attendance,
    meetings: book,
    watching,
  });

  /** A presentation that is shown where this caller is, and that they may watch. `id` is its room or stream. */
  function watchableSeat(caller: Caller, id: string): Seat {
    const seat = seats.byRoom(id) ?? seats.byStream(id);
    const isHere =
      seat &&
      attendance.meetingsOf(caller.id).some((meetingId) => streams.inMeeting(meetingId).includes(seat));
    if (!seat || !(isHere || seat.userId === caller.id)) throw notFound("Stream not found");
    const code = watching.refusalFor({ caller }, seat);
    if (code) throw new Refusal(403, code, "You may not watch this presentation.");
    return seat;
  }

  return {
    book,
    attendance,
    seats,
    streams,
    consoles,
    participants,
    watching,
    pins: openPins({ pins: tables.table("pins"), channel, attendance, meetings: book, seats, streams }),
    forensicWatermarks: openForensicWatermarks(),

    watchableSeat,

    /** Where the media lie of a presentation that this caller may watch. */
    mediaPathFor(caller: Caller, id: string): string {
      const seat = watchableSeat(caller, id);
      if (seat.ingest) return screensharePathOf(seat);
      const file = seat.damOptions && files.find(seat, seat.damOptions);
      if (!file) throw notFound("Stream not found");
      return file.mediaPath;
    },
    /** Where this caller sends their own buffered screenshare. */
    ingestPathFor(caller: Caller, streamId: string): string {
      const seat = seats.byStream(streamId);
      if (seat?.userId !== caller.id) throw notFound("Stream not found");
      return ingestPathOf(seat);
    },
    /** After a restart that the gateway and the media server did not outlive. */
    endLiveVideo() {
      for (const seat of seats.all()) {
        const isLive = seat.streamType === "webrtc" || seat.streamType === "buffered-screenshare";
        if (isLive) seats.end(seat, { reason: "seat-lost" });
      }
    },
    stop: () => seats.stop(),
  };
}

export type Meetings = ReturnType<typeof openMeetings>;
