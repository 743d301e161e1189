import { z } from "zod";

// Viewers ask for control of a room's playback; the meeting's admins allow or decline.

const RoomId = z.union([z.string(), z.number().transform(String)]);
const PlaybackControlDecision = z.enum(["allow", "decline"]);

export const PlaybackControlRequest = z.object({
  requestId: z.string(),
  roomId: z.string(),
  /** Who asks. */
  userId: z.string(),
  userName: z.string(),
  publisherName: z.string().nullish(),
  /** Milliseconds of the service's clock. */
  at: z.number(),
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
  reason: z.string().optional(),
  pending: z.array(PlaybackControlRequest).default([]),
  granted: z.array(RoomId).default([]),
  unavailable: z.array(RoomId).default([]),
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

export type PlaybackControlDecision = z.infer<typeof PlaybackControlDecision>;
export type PlaybackControlRequest = z.infer<typeof PlaybackControlRequest>;
export type PlaybackControlReply = z.input<typeof PlaybackControlReply>;
