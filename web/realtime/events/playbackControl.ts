import * as z from "zod/mini";
import { listOrEmpty, optional, withDefault } from "../../lib/schemaFields";

// Viewers ask for control of a room's playback; the meeting's admins allow or decline.

const RoomId = z.pipe(z.union([z.string(), z.number()]), z.transform(String));
const PlaybackControlDecision = z.enum(["allow", "decline"]);

export const PlaybackControlRequest = z.object({
  requestId: z.string(),
  roomId: z.string(),
  /** Who asks. */
  userId: z.string(),
  userName: withDefault(z.string(), ""),
  publisherName: optional(z.string()),
  /** Milliseconds of the service's clock. */
  at: withDefault(z.number(), 0),
});

const Resolution = z.object({
  requestId: z.string(),
  roomId: z.string(),
  userId: z.string(),
  decision: PlaybackControlDecision,
});

/** The acknowledgement of all three messages. Only that of "playback-control-sync" has the lists. */
export const PlaybackControlReply = z.object({
  ok: z.boolean(),
  reason: optional(z.string()),
  pending: listOrEmpty(PlaybackControlRequest),
  granted: listOrEmpty(RoomId),
  unavailable: listOrEmpty(RoomId),
});

export const playbackControlEvents = {
  toService: {
    "playback-control-request": z.object({ roomId: z.string() }),
    "playback-control-decision": Resolution,
    "playback-control-sync": z.object({}),
  },
  toPage: {
    /** To admins only. */
    "playback-control-request": PlaybackControlRequest,
    "playback-control-request-resolved": Resolution,
    /** Nobody gets control of a stream that is live in more than one meeting. */
    "playback-control-availability": z.object({ roomId: RoomId, available: z.boolean() }),
  },
};

export type PlaybackControlDecision = z.output<typeof PlaybackControlDecision>;
export type PlaybackControlRequest = z.output<typeof PlaybackControlRequest>;
export type PlaybackControlReply = z.input<typeof PlaybackControlReply>;
