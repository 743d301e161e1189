/*
 * Acts as a presenter over plain HTTP requests and a socket. Connecting exchanges the one-time
 * code for a token and joins the meeting; the returned functions then share that token, the socket
 * and the current room id. `start` sets the room id, `stop` or the service's "stream-stopped"
 * event clears it, and heartbeats and commands depend on it. A caller that is done calls `stop`
 * before `leave`, because closing the socket does not release the seat.
 */
import { io, type Socket } from "socket.io-client";
import type { z } from "zod";
import type { PublisherSeat, PublisherSeatLock } from "../../../web/api/meetingApi";
import { PLAYBACK_PROTOCOL_VERSION } from "../../../web/playback/sync/playbackRecord";
import type { PlaybackRecordCommand, PlaybackRecordReply } from "../../../web/realtime/events/playback";
import type { publisherEvents } from "../../../web/realtime/events/publisher";
import { HEARTBEAT_INTERVAL_MS } from "../../../web/realtime/heartbeatMessages";
import { PERSONAL_SLUG } from "../workspaces/workspaces";

const TIMEOUT_MS = 20_000;

/**
 * `command` fills in the protocol version and the room, so callers give only the action and its
 * values.
 */
export type ScriptedCommand = Omit<PlaybackRecordCommand, "v" | "roomId">;

type SourceUpdate = z.input<(typeof publisherEvents.toService)["publisher-source-update"]>;

interface ScriptedPresenterOptions {
  origin: string;
  meetingId: string;
  /** A one-time sign-in code. */
  code: string;
}

/** A presenter without a page. It uses the same requests and events as the application does. */
export async function connectScriptedPresenter({ origin, meetingId, code }: ScriptedPresenterOptions) {
  // A reply outside the 2xx range becomes an error with the path, status and body. The token is
  // optional because the code exchange runs before there is one.
  const post = async (path: string, body: object, token = "") => {
    const response = await fetch(`${origin}/api/v1${path}`, {
      method: "POST",
      headers: { "content-type": "application/json", authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    });
    if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`);
    return response.json();
  };
  const { token } = await post(`/auth/exchange?code=${code}`, {});
  const socket = await joinMeeting(origin, meetingId, token);

  let roomId: string | undefined;
  // The timer runs from joining until `leave`, but it sends nothing while no room is held.
  const heartbeat = setInterval(
    () => roomId && socket.emit("publisher-heartbeat", {}),
    HEARTBEAT_INTERVAL_MS,
  );
  // The ids are compared because the event for an earlier room can arrive after a new start: a
  // late stop of room 7 must not clear room 8.
  socket.on("stream-stopped", (stopped: { roomId: string }) => {
    if (stopped.roomId === roomId) roomId = undefined;
  });

  return {
    /** Undefined while nothing is presented. */
    roomId: () => roomId,

    /** Takes a seat and goes live. `publish` runs in between, for a presenter who sends media. */
    async start(
      lock: Partial<PublisherSeatLock>,
      publish?: (seat: PublisherSeat) => Promise<void>,
      source?: SourceUpdate,
    ): Promise<string> {
      // `lock` is spread last, so a caller can replace the default source or workspace.
      const seat: PublisherSeat = await post(
        "/meeting/lock-publisher-seat",
        { source: "desktop", workspaceSlug: PERSONAL_SLUG, ...lock },
        token,
      );
      const startedRoomId = String(seat.video_room_id);
      // Set before `publish` runs, so that heartbeats cover a slow publish and `stop` can still
      // release the seat if publishing fails.
      roomId = startedRoomId;
      // The order matters: media first, then its description, and "publisher-ready" last, so the
      // presentation is announced once there is something to show.
      await publish?.(seat);
      if (source) socket.emit("publisher-source-update", source);
      const { colorTransfer, hdrPeakNits } = source ?? {};
      socket.emit("publisher-ready", { sourceType: "desktop", colorTransfer, hdrPeakNits });
      // The local copy is returned because `roomId` may have been cleared while `publish` was
      // awaited.
      return startedRoomId;
    },

    /** Lays a text over what is presented. */
    showWatermark(text: string): void {
      socket.emit("update-watermark", { roomId, text, positionX: 0.5, positionY: 0.5, size: "large" });
    },

    // Rejects if no acknowledgement comes within `TIMEOUT_MS`. A refused command is not an error
    // here: the caller reads `ok` and `reason` from the reply.
    command: (command: ScriptedCommand): Promise<PlaybackRecordReply> =>
      socket
        .timeout(TIMEOUT_MS)
        .emitWithAck("playback-command", { v: PLAYBACK_PROTOCOL_VERSION, roomId, ...command }),

    async stop(): Promise<void> {
      if (!roomId) return;
      // Cleared before the request, so heartbeats end at once and a second call returns without
      // releasing again.
      roomId = undefined;
      await post("/meeting/release-publisher-seat", {}, token);
    },

    /** Leaves the meeting without releasing the seat. */
    leave(): void {
      clearInterval(heartbeat);
      socket.close();
    },
  };
}

export type ScriptedPresenter = Awaited<ReturnType<typeof connectScriptedPresenter>>;

/** A connection to a meeting without a page. */
export async function joinMeeting(origin: string, meetingId: string, token: string): Promise<Socket> {
  // `forceNew` gives each presenter a connection of its own. Otherwise the client library could
  // share one between sockets to the same origin, although their meeting queries differ.
  const socket = io(origin, {
    path: "/api/socket.io/",
    transports: ["websocket"],
    forceNew: true,
    auth: { token },
    query: { meetingId, platform: "web" },
  });
  await new Promise<void>((resolve, reject) => socket.once("connect", resolve).once("connect_error", reject));
  return socket;
}
