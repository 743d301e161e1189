import type { Connection, EventChannel } from "../channel/eventChannel";
import type { PageEvents } from "../channel/pageEvents";
import type { Attendance } from "./attendance";
import type { MeetingBook } from "./meetingBook";
import type { Streams } from "./streams";

interface ConsoleNeeds {
  channel: EventChannel;
  attendance: Attendance;
  meetings: MeetingBook;
  streams: Streams;
}

/** Keeps the presenter's consoles told of where their account has a meeting open. They never ask. */
export function openConsoles({ channel, attendance, meetings, streams }: ConsoleNeeds) {
  const isConsole = ({ isDesktop, query }: Connection) => isDesktop && !query.meetingId;
  const tell = <Event extends keyof PageEvents>(userId: string, event: Event, payload: PageEvents[Event]) => {
    for (const connection of channel.connections()) {
      if (connection.caller.id === userId && isConsole(connection)) connection.send(event, payload);
    }
  };
  const meetingsWithRole = (userId: string) =>
    attendance.meetingsOf(userId).map((meetingId) => ({
      meetingId,
      permissionRole: meetings.permissions(meetingId, { id: userId, isGuest: false }).permissionRole,
    }));
  const tellMeetings = (userId: string) =>
    tell(userId, "meeting-permissions-update", { meetingWithRoles: meetingsWithRole(userId) });

  channel.onOpen((connection) => {
    if (!isConsole(connection)) return;
    const { id } = connection.caller;
    const own = streams.ownEntry(id);
    connection.send("streams-sync", { type: "full", streams: own ? [own] : [] });
    for (const meetingId of attendance.meetingsOf(id)) {
      const platform = attendance.find(meetingId, id)?.platform ?? "web";
      connection.send("platform-update", { platform, meetingId });
    }
  });
  attendance.onArrive((meetingId, { id, platform }) => {
    tell(id, "platform-update", { platform, meetingId });
    tellMeetings(id);
  });
  attendance.onLeave((meetingId, { id }) => {
    tell(id, "platform-update", { platform: "unknown", meetingId });
    tellMeetings(id);
  });

  return {
    meetingsWithRole,
    tellStarted(userId: string) {
      const own = streams.ownEntry(userId);
      if (own) tell(userId, "stream-started", own);
    },
  };
}

export type Consoles = ReturnType<typeof openConsoles>;
