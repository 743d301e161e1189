import type { StrokeRecord } from "../../../web/realtime/events/drawing";
import type { Connection } from "../channel/eventChannel";
import type { Table } from "../core/jsonTables";
import type { MeetingParts } from "./meetingArea";
import type { Seat } from "./seats";

/** As many as a page shows. */
const MAX_STROKES = 100;

interface DrawingDeps
  extends Pick<MeetingParts, "seats" | "channel" | "attendance" | "meetings" | "watching"> {
  /** By room, and by meeting: a presentation can be shown in several, and each has its own marks. */
  kept: Table<Record<string, StrokeRecord[]>>;
}

/** Relays the marks drawn on a presentation, and keeps the living ones for latecomers. */
export function handleDrawingEvents({ kept, seats, channel, attendance, meetings, watching }: DrawingDeps) {
  seats.onEnd(({ roomId }) => void kept.delete(roomId));
  const living = (seat: Seat, meetingId: string) =>
    (kept.get(seat.roomId)?.[meetingId] ?? []).filter(
      ({ ttl, createdAt }) => ttl <= 0 || createdAt + ttl > Date.now(),
    );
  const keep = (seat: Seat, meetingId: string, strokes: StrokeRecord[]) =>
    kept.set(seat.roomId, { ...kept.get(seat.roomId), [meetingId]: strokes.slice(-MAX_STROKES) });

  /** Undefined unless this connection may draw on that presentation. */
  function authorize(sender: Connection, streamId: string | undefined) {
    const { meetingId = "" } = sender.query;
    const seat = watching.watchable(sender, streamId);
    if (!seat || !meetings.rightsOf(sender).canDraw) return undefined;
    const others = attendance
      .connections(meetingId)
      .filter((other) => other !== sender && !watching.refusalFor(other, seat));
    return { seat, others, origin: { roomId: meetingId, userId: sender.caller.id, streamId } };
  }

  channel.on("draw-stroke", (connection, message) => {
    const allowed = authorize(connection, message.streamId);
    if (!allowed) return;
    const { seat, others, origin } = allowed;
    const stroke = { ...message.stroke, ...origin };
    keep(seat, origin.roomId, [...living(seat, origin.roomId).filter(({ id }) => id !== stroke.id), stroke]);
    for (const other of others) {
      other.send("draw-stroke", { type: "draw-stroke", ...origin, timestamp: message.timestamp, stroke });
    }
  });

  channel.on("clear-all", (connection, { streamId, timestamp }) => {
    const allowed = authorize(connection, streamId);
    if (!allowed) return;
    const { seat, others, origin } = allowed;
    keep(seat, origin.roomId, []);
    for (const other of others) {
      other.send("clear-all", { type: "clear-all", ...origin, timestamp, initiatorId: origin.userId });
    }
  });

  const sendLiving = (seat: Seat, viewer: Connection) => {
    const strokes = living(seat, viewer.query.meetingId ?? "");
    if (strokes.length === 0 || watching.refusalFor(viewer, seat)) return;
    viewer.send("sync-strokes", { streamId: seat.roomId, strokes });
  };
  watching.onWatch(sendLiving);
  watching.onPlaying(sendLiving);
}
