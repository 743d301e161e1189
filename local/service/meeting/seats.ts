import { randomInt } from "node:crypto";
import type { DamSeatOptions, PublisherSeatLock } from "../../../web/api/meetingApi";
import type {
  MirisMetadata,
  RoomWatermark,
  StreamEntry,
  WebrtcPlaybackState,
} from "../../../web/realtime/events/streams";
import { HEARTBEAT_INTERVAL_MS } from "../../../web/realtime/heartbeatMessages";
import type { GatewayAccess } from "../../gateway/gatewayAccess";
import type { Table } from "../core/jsonTables";
import { notifyAll } from "../core/listeners";
import { Refusal } from "../core/refusal";
import { newId, newToken } from "../core/secrets";

export const SEAT_LIFE_MS = 3 * HEARTBEAT_INTERVAL_MS;
const CHECK_INTERVAL_MS = 1_000;
/** Whoever presents again by then only shows another source, or had lost the connection. */
export const RETURN_MS = 15_000;
const REGION = "us-east-1";

/** What a presentation asks for. */
interface NewSeat {
  userId: string;
  workspaceSlug: string;
  /** Null for the personal workspace. */
  organizationId?: string | null;
  streamType: NonNullable<PublisherSeatLock["streamType"]>;
  sourceType?: string;
  source: PublisherSeatLock["source"];
  drmEnabled: boolean;
  /** Only devices that decrypt in hardware may play it. */
  drmHardware?: boolean;
  forensicWatermarkEnabled: boolean;
  damOptions?: DamSeatOptions;
  mirisOptions?: MirisMetadata;
}

export interface Seat extends NewSeat {
  roomId: string;
  pin: string;
  server: { wsUrl: string; ipPublic: string; region: string };
  /** Of a buffered screenshare: its name at the media server, and what opens that to its presenter. */
  ingest?: { streamId: string; token: string };
  takenAt: number;
  /** Of the first in a row of presentations without a break: lists are sorted by it. */
  firstTakenAt: number;
  /** The room of the one before in that row. */
  formerRoomId?: string;
  heardAt: number;
  /** The stream is announced to viewers from now on. */
  isLive: boolean;
  /** The connection that announced it. Only that one can free the seat, unless a request names none. */
  connectionId?: string;
  colorTransfer?: "hlg" | "pq" | null;
  hdrPeakNits?: number | null;
  mediaInfo?: StreamEntry["mediaInfo"];
  watermark?: RoomWatermark;
  playbackState?: WebrtcPlaybackState;
  /** The meetings that show it. One stays when the presenter only reloads its page. */
  shownIn: string[];
  /** Opens a scene for its viewers. */
  sceneKey?: string;
  /** Of the scene's last turn, so that a presenter who subscribes again recognises their own. */
  sceneTransaction?: string;
}

export interface SeatEnd {
  /** "seat-released", "superseded" or "seat-lost". */
  reason: string;
  cause?: string;
}

interface SeatDeps {
  /** By user. */
  seats: Table<Seat>;
  gateway: GatewayAccess;
  now?(): number;
}

/** Each account has at most one publisher's seat, and the seat its room at the gateway. */
export function openSeats({ seats, gateway, now = Date.now }: SeatDeps) {
  const takeListeners: ((seat: Seat) => void)[] = [];
  const endListeners: ((seat: Seat, end: SeatEnd) => void)[] = [];
  /** By user. */
  const formerSeats = new Map<string, { seat: Seat; endedAt: number; isStopped: boolean }>();
  let lifeMs = SEAT_LIFE_MS;
  // While the service was down, nobody could be heard.
  for (const seat of seats.values()) seat.heardAt = now();

  let hasStopped = false;

  /** Rooms that the gateway is still asked to destroy. */
  const closing = new Map<string, Promise<unknown>>();
  const destroyRoom = async (roomId: string) => {
    try {
      await (await gateway.running())?.destroyRoom(Number(roomId));
    } catch (error) {
      // The gateway ends with the service, and its rooms with it.
      if (!hasStopped) console.warn(`Room ${roomId} could not be destroyed: ${(error as Error).message}`);
    }
    closing.delete(roomId);
  };

  /** Doesn't wait for the gateway: a presenter must be able to stop while it hangs. */
  const end = (seat: Seat, how: SeatEnd) => {
    if (seats.get(seat.userId) !== seat) return;
    seats.delete(seat.userId);
    formerSeats.set(seat.userId, { seat, endedAt: now(), isStopped: how.reason === "seat-released" });
    // Viewers of a destroyed room hear nothing from the gateway: they must know before.
    notifyAll(endListeners, seat, how);
    if (seat.streamType === "webrtc") closing.set(seat.roomId, destroyRoom(seat.roomId));
  };

  /** What the rooms made from now on accept, in the gateway's words. */
  const access = { videoCodecs: "vp9,h264" };

  const makeRoom = async (roomId: string, pin: string): Promise<string> => {
    try {
      const running = await gateway.get();
      await running.createRoom({ room: Number(roomId), pin, videoCodec: access.videoCodecs });
      return `${running.wsUrl}/${REGION}/127.0.0.1`;
    } catch (error) {
      throw new Refusal(503, "gateway_unavailable", `No room to present in. ${(error as Error).message}`);
    }
  };

  const expiry = setInterval(() => {
    for (const seat of seats.values()) {
      if (now() - seat.heardAt > lifeMs) end(seat, { reason: "seat-lost" });
    }
  }, CHECK_INTERVAL_MS);
  expiry.unref();

  return {
    access,
    /** The next presentation of an account gets the room of its last one, if it had any. */
    isReusingRooms: false,
    /** A seat passes to the connection of each heartbeat that is accepted. */
    isPassedByHeartbeat: false,
    /** How long a seat outlives its presenter's last sign of life. */
    setLife(ms: number) {
      lifeMs = ms;
    },

    get: (userId: string) => seats.get(userId),
    byRoom: (roomId: string) => seats.values().find((seat) => seat.roomId === roomId),
    byStream: (streamId: string) => seats.values().find(({ ingest }) => ingest?.streamId === streamId),
    all: () => seats.values().toSorted((one, other) => one.firstTakenAt - other.firstTakenAt),
    /** The presentation in that room has ended, and its presenter may be back with the next one. */
    isReturning: (roomId: string) =>
      [...formerSeats.values()].some(
        ({ seat, endedAt, isStopped }) => seat.roomId === roomId && !isStopped && now() - endedAt < RETURN_MS,
      ),
    /** After each change of a seat: it outlives the service. */
    save(seat: Seat) {
      if (seats.get(seat.userId) === seat) seats.set(seat.userId, seat);
    },
    /** The room of the presentation that ended last. */
    formerRoom: (userId: string) => formerSeats.get(userId)?.seat.roomId,
    onTake: (listener: (seat: Seat) => void) => void takeListeners.push(listener),
    onEnd: (listener: (typeof endListeners)[number]) => void endListeners.push(listener),

    async take(wish: NewSeat): Promise<Seat> {
      const former = seats.get(wish.userId);
      if (former) end(former, { reason: "superseded" });
      // Unauthorised viewers know the room number too, and the gateway allows 4000 guesses a second.
      const pin = newToken();
      const last = formerSeats.get(wish.userId);
      const reused = this.isReusingRooms ? last?.seat.roomId : undefined;
      const roomId = reused ?? String(randomInt(1_000_000_000, 2 ** 47));
      await closing.get(roomId);
      const isBufferedScreen = wish.streamType === "buffered-screenshare";
      // Nobody connects to a media server's URL; pages only read the region and the address from it.
      const mediaServerUrl = isBufferedScreen ? `ws://127.0.0.1/${REGION}/127.0.0.1` : "";
      const wsUrl = wish.streamType === "webrtc" ? await makeRoom(roomId, pin) : mediaServerUrl;
      // Another page of the same account can have been faster while the room was made.
      const rival = seats.get(wish.userId);
      if (rival) end(rival, { reason: "superseded" });
      const server = { wsUrl, ipPublic: "127.0.0.1", region: REGION };
      const ingest = isBufferedScreen ? { streamId: newId("share"), token: newToken() } : undefined;
      const at = now();
      const before = last && at - last.endedAt < RETURN_MS ? last.seat : undefined;
      const row = { firstTakenAt: before?.firstTakenAt ?? at, formerRoomId: before?.roomId };
      const state = { takenAt: at, heardAt: at, isLive: false, shownIn: [] };
      const seat: Seat = { ...wish, roomId, pin, server, ingest, ...row, ...state };
      seats.set(wish.userId, seat);
      notifyAll(takeListeners, seat);
      return seat;
    },

    /** The presenter gave a sign of life over this connection. */
    hear(userId: string, connectionId: string) {
      const seat = seats.get(userId);
      if (!seat) return;
      seat.heardAt = now();
      if (this.isPassedByHeartbeat) seat.connectionId = connectionId;
    },

    end,
    /** Returns why a seat stays taken, or isn't there. */
    release(
      userId: string,
      { roomId, connectionId }: { roomId?: string | null; connectionId?: string | null },
    ): "free" | "held by another" | undefined {
      const seat = seats.get(userId);
      if (!seat) return "free";
      const isOtherConnection = connectionId && seat.connectionId && connectionId !== seat.connectionId;
      if (isOtherConnection || (roomId && roomId !== seat.roomId)) return "held by another";
      end(seat, { reason: "seat-released" });
      return undefined;
    },
    stop() {
      hasStopped = true;
      clearInterval(expiry);
    },
  };
}

export type Seats = ReturnType<typeof openSeats>;
