import type { FeatureDefaults } from "../../../web/api/workspacesApi";
import type { ViewerStreamState } from "../../../web/realtime/events/streams";
import type { StreamRefusalCode } from "../../../web/stores/streamRefusals";
import type { Connection } from "../channel/eventChannel";
import { notifyAll } from "../core/listeners";
import type { MeetingParts } from "./meetingArea";
import type { Seat } from "./seats";

const COUNTS_INTERVAL_MS = 1_000;
/** A publisher that reconnects is back within this time. */
const NO_PUBLISHER_MS = 10_000;

export interface WatchRefusal {
  code: string;
  error: string;
  /** Watch requests still to refuse. */
  times: number;
}

/** The code of the refusal when this caller may not watch a presentation, or undefined. */
export function watchRefusal(
  caller: { isGuest: boolean; usesSso: boolean },
  { forensicWatermarkEnabled }: Pick<Seat, "forensicWatermarkEnabled">,
  { guestAccessDefault = "anyone" }: FeatureDefaults,
): StreamRefusalCode | undefined {
  if (caller.isGuest && forensicWatermarkEnabled) return "forensic_guest_blocked";
  if (caller.isGuest && guestAccessDefault !== "anyone") return "guest_access_disabled";
  if (guestAccessDefault === "sso" && !caller.usesSso) return "guest_access_disabled";
  return undefined;
}

type WatchDeps = Pick<
  MeetingParts,
  "channel" | "workspaces" | "attendance" | "meetings" | "seats" | "streams" | "gateway"
>;

/** Authorises viewers and tracks their playback state. */
export function openWatching(deps: WatchDeps) {
  const { channel, workspaces, attendance, meetings, seats, streams, gateway } = deps;
  const reports = new Map<Connection, ViewerStreamState & { roomId: string }>();
  const watched = new Map<Connection, string>();
  const missing = new Map<string, NodeJS.Timeout>();
  const watchListeners: ((seat: Seat, viewer: Connection) => void)[] = [];
  const playingListeners: typeof watchListeners = [];
  let countsDue: NodeJS.Timeout | undefined;

  const refusalFor = ({ caller }: Pick<Connection, "caller">, seat: Seat) => {
    const workspace = workspaces.bySlug(seat.workspaceSlug);
    // A member of the presenter's own workspace needs no other proof.
    const isMember = workspace && workspaces.membershipOf(workspace, caller.id) !== undefined;
    return watchRefusal(
      {
        isGuest: caller.kind === "guest",
        usesSso: isMember === true || workspaces.ssoConnectionFor(caller.email) !== undefined,
      },
      seat,
      workspace?.defaults ?? {},
    );
  };

  const watching = {
    /** Ordered refusals, before the real rules are asked. */
    forced: undefined as WatchRefusal | undefined,
    /** Laid over every response, to play a wrong PIN or URL. */
    answerPatch: {} as Record<string, unknown>,
    refusalFor,
    /** The presentation in that room; undefined unless this page may watch it. */
    watchable(connection: Connection, roomId: string | undefined): Seat | undefined {
      const seat = streams.shownTo(connection, roomId);
      return seat && !refusalFor(connection, seat) ? seat : undefined;
    },
    /** A viewer was admitted to a presentation. */
    onWatch: (listener: (typeof watchListeners)[number]) => void watchListeners.push(listener),
    /** A viewer's picture has begun to play, or resumed. */
    onPlaying: (listener: (typeof watchListeners)[number]) => void playingListeners.push(listener),
  };

  const sendList = (connection: Connection) => {
    const { meetingId } = connection.query;
    const own = streams.ownEntry(connection.caller.id);
    const list = meetingId ? streams.entriesIn(meetingId) : own ? [own] : [];
    connection.send("streams-sync", { type: "full", streams: list });
  };
  channel.onOpen((connection) => {
    if (connection.query.meetingId) sendList(connection);
  });
  channel.on("request-streams-sync", sendList);

  channel.on("watch-stream", (connection, { roomId }) => {
    const refuse = (code: string, error: string) =>
      connection.send("watch-stream-error", { roomId, code, error });
    const { forced } = watching;
    if (forced) {
      forced.times -= 1;
      if (forced.times <= 0) watching.forced = undefined;
      return refuse(forced.code, forced.error);
    }
    const seat = streams.shownTo(connection, roomId);
    if (!seat) return refuse("room_not_in_meeting", "Stream not found");
    const code = refusalFor(connection, seat);
    if (code) return refuse(code, "You may not watch this presentation.");
    watched.set(connection, roomId);
    notifyAll(watchListeners, seat, connection);
    connection.send("stream-ready", { ...streams.watchAnswer(seat), ...watching.answerPatch });
    planCounts();
  });

  // ---- reports of viewers, for presenters and admins

  const countsFor = ({ roomId, userId: presenterId }: Seat) => {
    const viewers = new Map<string, { userId: string; participant: { name: string } } & ViewerStreamState>();
    for (const [connection, room] of watched) {
      const { caller } = connection;
      // Presenters are not among the viewers that the counts are compared with.
      if (room !== roomId || caller.id === presenterId) continue;
      const { roomId: _room, ...report } = reports.get(connection) ?? { roomId, state: "loading" as const };
      if (viewers.get(caller.id)?.state === "playing") continue;
      viewers.set(caller.id, { userId: caller.id, participant: { name: caller.name }, ...report });
    }
    const list = [...viewers.values()];
    const active = list.filter((viewer) => viewer.state === "playing").length;
    return { roomId, active, total: list.length, viewers: list };
  };

  const sendCounts = (connection: Connection) => {
    const { caller, query } = connection;
    if (!query.meetingId) return;
    const isAdmin = meetings.rightsOf(connection).permissionRole === "admin";
    const visible = streams.inMeeting(query.meetingId).filter((seat) => isAdmin || seat.userId === caller.id);
    if (visible.length === 0) return;
    const counts = visible.map(countsFor);
    connection.send("stream-viewer-counts", { counts });
  };

  function planCounts() {
    countsDue ??= setTimeout(() => {
      countsDue = undefined;
      for (const connection of channel.connections()) sendCounts(connection);
    }, COUNTS_INTERVAL_MS);
    countsDue.unref();
  }

  channel.on("viewer-stream-state", (connection, report) => {
    if (report.roomId === null) {
      reports.delete(connection);
      watched.delete(connection);
    } else {
      const before = reports.get(connection);
      const wasPlaying = before?.roomId === report.roomId && before.state === "playing";
      const seat = seats.byRoom(report.roomId);
      if (seat && report.state === "playing" && !wasPlaying) notifyAll(playingListeners, seat, connection);
      reports.set(connection, report);
      watched.set(connection, report.roomId);
    }
    planCounts();
  });
  channel.on("get-stream-viewer-counts", (connection) => sendCounts(connection));
  channel.onClose((connection) => {
    reports.delete(connection);
    if (watched.delete(connection)) planCounts();
  });

  // ---- a listed presentation that nobody sends

  const isAbandoned = async (seat: Seat) => {
    const running = await gateway.running();
    try {
      const people = (await running?.listParticipants(Number(seat.roomId))) ?? [];
      return !people.some((one) => one.isPublishing);
    } catch {
      // A gateway too busy to respond may still be forwarding video.
      return false;
    }
  };

  channel.on("report-no-publisher", async (connection, { roomId }) => {
    const seat = seats.byRoom(roomId);
    const isConcerned = attendance
      .meetingsOf(connection.caller.id)
      .includes(connection.query.meetingId ?? "");
    if (seat?.streamType !== "webrtc" || !isConcerned || missing.has(roomId)) return;
    if (!(await isAbandoned(seat))) return;
    const secondLook = setTimeout(async () => {
      missing.delete(roomId);
      if (await isAbandoned(seat)) seats.end(seat, { reason: "seat-lost" });
    }, NO_PUBLISHER_MS);
    missing.set(roomId, secondLook.unref());
  });

  return watching;
}
