import { RELAYED_SCREENSHARE_EVENTS } from "../../../web/realtime/events/screenshare";
import type { Connection, EventChannel } from "../channel/eventChannel";

/** Connects a meeting's page with the detached window that captures the screen for it. */
export function relayDetachedWindows(channel: EventChannel) {
  /** The meeting of each detached window; undefined when it names none. */
  const detached = new Map<Connection, string | undefined>();
  /** Pages that closing takes their detached windows along. */
  const meetingPages = new Set<Connection>();

  const meetingOf = (connection: Connection) => detached.get(connection) ?? connection.query.meetingId;
  const othersOf = (sender: Connection, meetingId: string | null | undefined) =>
    channel.connections().filter((other) => {
      const theirs = meetingOf(other);
      const isSameMeeting = !meetingId || !theirs || theirs === meetingId;
      return other !== sender && other.caller.id === sender.caller.id && isSameMeeting;
    });
  const closeWindows = (sender: Connection, meetingId: string | null | undefined) => {
    for (const other of othersOf(sender, meetingId)) {
      if (detached.has(other)) other.send("close-all-popups", { meetingId });
    }
  };

  for (const event of RELAYED_SCREENSHARE_EVENTS) {
    channel.on(event, (connection, payload) => {
      // After a reload the page opens no new window, but has the old one.
      if (event === "meeting-alive") meetingPages.add(connection);
      for (const other of othersOf(connection, payload.meetingId)) other.send(event, payload as never);
    });
  }
  channel.on("register-popup", (connection) => void meetingPages.add(connection));
  channel.on(
    "register-screenshare-popup",
    (connection, { meetingId }) => void detached.set(connection, meetingId ?? undefined),
  );
  channel.on("close-popups", (connection, { meetingId }) => closeWindows(connection, meetingId));

  channel.onClose((connection) => {
    detached.delete(connection);
    if (!meetingPages.delete(connection)) return;
    const { meetingId } = connection.query;
    const isStillOpen = othersOf(connection, meetingId).some((other) => meetingPages.has(other));
    if (!isStillOpen) closeWindows(connection, meetingId);
  });
}
