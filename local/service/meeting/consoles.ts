import type { PageEvents } from "../../../web/realtime/events/eventTables";
import type { Connection } from "../channel/eventChannel";
import type { MeetingParts } from "./meetingArea";

type ConsoleDeps = Pick<MeetingParts, "channel" | "attendance" | "meetings" | "seats" | "streams">;

/** Pushes to the presenter's consoles which meetings their account has open. They never poll. */
export function openConsoles({ channel, attendance, meetings, seats, streams }: ConsoleDeps) {
  const isConsole = ({ isDesktop, query }: Connection) => isDesktop && !query.meetingId;
  const tell = <Event extends keyof PageEvents>(userId: string, event: Event, payload: PageEvents[Event]) => {
    for (const connection of channel.connections()) {
      if (connection.caller.id === userId && isConsole(connection)) connection.send(event, payload);
    }
  };
  const meetingsWithRole = (userId: string) =>
    attendance.meetingsOf(userId).map((meetingId) => {
      const { permissionRole, canPresent } = meetings.permissions(meetingId, { id: userId, isGuest: false });
      return { meetingId, permissionRole, canPresent };
    });
  const tellMeetings = (userId: string) =>
    tell(userId, "meeting-permissions-update", { meetingWithRoles: meetingsWithRole(userId) });

  const toldPlatforms = new WeakMap<Connection, ReadonlyMap<string, string>>();
  const tellPlatforms = (connection: Connection) => {
    const { id } = connection.caller;
    const told = toldPlatforms.get(connection) ?? new Map<string, string>();
    const connected = new Map(
      // A presenter may have closed the page of a meeting that goes on seeing the presentation.
      [...attendance.meetingsOf(id), ...streams.meetingsSeeing(id)].map((meetingId) => [
        meetingId,
        attendance.find(meetingId, id)?.platform ?? told.get(meetingId) ?? "web",
      ]),
    );
    toldPlatforms.set(connection, connected);
    for (const meetingId of told.keys()) {
      if (!connected.has(meetingId)) connection.send("platform-update", { platform: "unknown", meetingId });
    }
    for (const [meetingId, platform] of connected) {
      if (told.get(meetingId) !== platform) connection.send("platform-update", { platform, meetingId });
    }
  };
  const tellAllPlatforms = () => channel.connections().filter(isConsole).forEach(tellPlatforms);

  channel.onOpen((connection) => {
    if (!isConsole(connection)) return;
    const own = streams.ownEntry(connection.caller.id);
    connection.send("streams-sync", { type: "full", streams: own ? [own] : [] });
    connection.send("meeting-permissions-update", {
      meetingWithRoles: meetingsWithRole(connection.caller.id),
    });
    tellPlatforms(connection);
  });
  for (const listen of [attendance.onArrive, attendance.onLeave]) {
    listen((_meetingId, { id }) => {
      tellMeetings(id);
      tellAllPlatforms();
    });
  }
  streams.onChange(tellAllPlatforms);
  seats.onEnd(tellAllPlatforms);

  return {
    meetingsWithRole,
    tellMeetings,
    tellStarted(userId: string) {
      const own = streams.ownEntry(userId);
      if (own) tell(userId, "stream-started", own);
      tellAllPlatforms();
    },
  };
}

export type Consoles = ReturnType<typeof openConsoles>;
