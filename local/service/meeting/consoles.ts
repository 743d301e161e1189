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

  /** Whom a meeting still sees although they closed its page: to them it stays open until that ends. */
  const seenAfterLeaving = new Map<string, Set<string>>();
  const openMeetings = (userId: string) => [
    ...attendance.meetingsOf(userId),
    ...[...seenAfterLeaving].flatMap(([meetingId, people]) => (people.has(userId) ? [meetingId] : [])),
  ];

  channel.onOpen((connection) => {
    if (!isConsole(connection)) return;
    const { id } = connection.caller;
    const own = streams.ownEntry(id);
    connection.send("streams-sync", { type: "full", streams: own ? [own] : [] });
    for (const meetingId of openMeetings(id)) {
      const platform = attendance.find(meetingId, id)?.platform ?? "web";
      connection.send("platform-update", { platform, meetingId });
    }
  });
  const isSeen = (meetingId: string, userId: string) =>
    streams.inMeeting(meetingId).some((seat) => seat.userId === userId);
  const tellClosed = (meetingId: string, userId: string) =>
    tell(userId, "platform-update", { platform: "unknown", meetingId });

  attendance.onArrive((meetingId, { id, platform }) => {
    seenAfterLeaving.get(meetingId)?.delete(id);
    tell(id, "platform-update", { platform, meetingId });
    tellMeetings(id);
  });
  attendance.onLeave((meetingId, { id }) => {
    if (isSeen(meetingId, id)) {
      seenAfterLeaving.set(meetingId, (seenAfterLeaving.get(meetingId) ?? new Set()).add(id));
    } else tellClosed(meetingId, id);
    tellMeetings(id);
  });
  streams.onChange((meetingId) => {
    const people = seenAfterLeaving.get(meetingId) ?? new Set();
    for (const id of people) {
      if (isSeen(meetingId, id)) continue;
      people.delete(id);
      tellClosed(meetingId, id);
    }
    if (people.size === 0) seenAfterLeaving.delete(meetingId);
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
