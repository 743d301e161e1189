import { randomInt } from "node:crypto";
import type { DamSeatOptions, MirisSeatOptions, PublisherSeatLock } from "../../../web/api/types";
import type { RoomWatermark, WebrtcPlaybackState } from "../../../web/realtime/events/streams";
import { Refusal } from "../core/refusal";
import { newDigits } from "../core/secrets";
import type { GatewayAccess } from "./gatewayAccess";

/** Three heartbeats of a publishing page. */
export const SEAT_LIFE_MS = 30_000;
const CHECK_INTERVAL_MS = 1_000;
const REGION = "us-east-1";

export interface Seat {
  userId: string;
  roomId: string;
  pin: string;
  server: { wsUrl: string; ipPublic: string; region: string };
  workspaceSlug: string;
  streamType: NonNullable<PublisherSeatLock["streamType"]>;
  sourceType?: string;
  source: PublisherSeatLock["source"];
  drmEnabled: boolean;
  forensicWatermarkEnabled: boolean;
  damOptions?: DamSeatOptions;
  mirisOptions?: MirisSeatOptions;
  heardAt: number;
  /** Viewers are told of it from now on. */
  isLive: boolean;
  colorTransfer?: "hlg" | "pq" | null;
  hdrPeakNits?: number | null;
  mediaInfo?: Record<string, unknown> | null;
  watermark?: RoomWatermark;
  playbackState?: WebrtcPlaybackState;
}

export interface SeatEnd {
  /** "seat-released", "superseded" or "seat-lost". */
  reason: string;
  cause?: string;
}

type NewSeat = Omit<Seat, "roomId" | "pin" | "server" | "heardAt" | "isLive">;

interface SeatNeeds {
  gateway: GatewayAccess;
  now?(): number;
}

/** Each account has at most one publisher's seat, and the seat its room at the gateway. */
export function openSeats({ gateway, now = Date.now }: SeatNeeds) {
  const seats = new Map<string, Seat>();
  const endListeners: ((seat: Seat, end: SeatEnd) => void)[] = [];
  const formerRooms = new Map<string, string>();

  const end = async (seat: Seat, how: SeatEnd) => {
    if (seats.get(seat.userId) !== seat) return;
    seats.delete(seat.userId);
    formerRooms.set(seat.userId, seat.roomId);
    // Viewers of a destroyed room hear nothing from the gateway: they must know before.
    for (const listener of endListeners) listener(seat, how);
    if (seat.streamType !== "webrtc") return;
    await (await gateway.running())?.destroyRoom(Number(seat.roomId)).catch((error: Error) => {
      console.warn(`Room ${seat.roomId} could not be destroyed: ${error.message}`);
    });
  };

  const expiry = setInterval(() => {
    for (const seat of seats.values()) {
      if (now() - seat.heardAt > SEAT_LIFE_MS) void end(seat, { reason: "seat-lost" });
    }
  }, CHECK_INTERVAL_MS);
  expiry.unref();

  return {
    /** The next presentation of an account gets the room of its last one, if it had any. */
    isReusingRooms: false,

    get: (userId: string) => seats.get(userId),
    byRoom: (roomId: string) => [...seats.values()].find((seat) => seat.roomId === roomId),
    all: () => [...seats.values()],
    /** The room of the presentation that ended last. */
    formerRoom: (userId: string) => formerRooms.get(userId),
    onEnd: (listener: (typeof endListeners)[number]) => void endListeners.push(listener),

    async take(wish: NewSeat): Promise<Seat> {
      const former = seats.get(wish.userId);
      if (former) await end(former, { reason: "superseded" });
      const pin = newDigits(6);
      const reused = this.isReusingRooms ? formerRooms.get(wish.userId) : undefined;
      let roomId = reused ?? String(randomInt(1_000_000_000, 2 ** 47));
      let wsUrl = "";
      if (wish.streamType === "webrtc") {
        const running = await gateway.get().catch((error: Error) => {
          throw new Refusal(503, "gateway_unavailable", `The media gateway doesn't run. ${error.message}`);
        });
        const room = { pin, videoCodec: "vp9,h264", description: `Presentation of ${wish.userId}` };
        roomId = String(await running.createRoom({ ...room, room: Number(roomId) }));
        wsUrl = `${running.wsUrl}/${REGION}/127.0.0.1`;
      }
      // Another page of the same account can have been faster while the room was made.
      const rival = seats.get(wish.userId);
      if (rival) await end(rival, { reason: "superseded" });
      const seat: Seat = {
        ...wish,
        roomId,
        pin,
        server: { wsUrl, ipPublic: "127.0.0.1", region: REGION },
        heardAt: now(),
        isLive: false,
      };
      seats.set(wish.userId, seat);
      return seat;
    },

    /** False when there is no such seat, or another page of the account has taken it. */
    hear(userId: string): boolean {
      const seat = seats.get(userId);
      if (seat) seat.heardAt = now();
      return seat !== undefined;
    },

    end,
    stop: () => clearInterval(expiry),
  };
}

export type Seats = ReturnType<typeof openSeats>;
