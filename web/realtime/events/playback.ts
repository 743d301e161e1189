import * as z from "zod/mini";
import { optional } from "../../lib/schemaFields";
import { DamMetadata } from "./files";

/**
 * Where a room's file stands, for everybody: the service writes it, players follow it.
 * Positions are seconds of the file, times are milliseconds of the service's clock.
 */
export const PlaybackRecord = z.looseObject({
  v: z.number(),
  roomId: z.string(),
  /** A new source of the room begins a new epoch; versions order the records within one. */
  epoch: z.number(),
  version: z.number(),
  assetId: z.string(),
  /** Only a "file" moves by itself. */
  kind: z.string(),
  pipe: z.enum(["hls", "webrtc"]),
  state: z.enum(["playing", "paused", "stalled", "ended"]),
  anchorPos: z.number(),
  anchorServerMs: z.number(),
  rate: z.number(),
  loop: z.boolean(),
  /** Absent or 0 while it is unknown. */
  duration: optional(z.number()),
  /** The end of what exists of a file that is still being uploaded. */
  availableUntil: optional(z.number()),
  /** Nothing will be added to the file any more. */
  sealed: z.boolean(),
  seekId: optional(z.string()),
  /** Moved to keep players together, not by a person. */
  anchorAuto: optional(z.boolean()),
  progressive: optional(
    z.looseObject({
      atServerMs: z.number(),
      assetPos: z.number(),
      /** In the player's own, partial playlist. */
      localPos: z.number(),
      seekId: optional(z.string()),
    }),
  ),
});

/** Flat on the wire: each action reads its own fields and ignores the others. */
export const PlaybackRecordCommand = z.object({
  v: z.number(),
  roomId: z.string(),
  action: z.enum(["sync", "play", "pause", "seek", "loop", "switch", "external", "ack", "progressive"]),
  /** Of the record that the sender holds. */
  epoch: z.optional(z.number()),
  /** Of the record that the sender holds; for "switch", the new source. */
  assetId: z.optional(z.string()),
  baseVersion: z.optional(z.number()),
  /** "play", "seek" and "progressive". */
  position: z.optional(z.number()),
  seekId: z.optional(z.string()),
  /** A "seek" that a player sends by itself, to bring the room back to it after a stall. */
  reanchor: z.optional(z.boolean()),
  pauseAtFileTime: z.optional(z.number()),
  fileFrame: z.optional(z.number()),
  /** A frame step is a "pause" with a direction. */
  step: z.optional(z.enum(["forward", "backward"])),
  loop: z.optional(z.boolean()),
  /** "switch". */
  damType: z.optional(z.string()),
  /** "ack": the acknowledged version, and what the player shows. */
  version: z.optional(z.number()),
  reportedPos: z.optional(z.number()),
  duration: z.optional(z.number()),
  durationFinal: z.optional(z.boolean()),
  /** "progressive": where `position` lies in the sender's playlist. */
  localPos: z.optional(z.number()),
});

/** The acknowledgement of a command. */
export const PlaybackRecordReply = z.looseObject({
  ok: z.boolean(),
  reason: optional(z.string()),
  code: optional(z.string()),
  record: optional(PlaybackRecord),
});

export const playbackEvents = {
  toService: {
    "playback-command": PlaybackRecordCommand,
  },
  toPage: {
    "playback-record": PlaybackRecord,
    /** The room has no record any more, up to and including this epoch. */
    "playback-record-removed": z.object({ v: z.number(), roomId: z.string(), epoch: z.number() }),
    "playback-activity": z.object({
      roomId: z.string(),
      action: z.string(),
      actorUserId: optional(z.string()),
      actorUserName: optional(z.string()),
      position: optional(z.number()),
    }),
    "playback-error": z.union([
      z.string(),
      z.looseObject({
        roomId: optional(z.string()),
        assetId: optional(z.string()),
        code: optional(z.string()),
      }),
    ]),
    "dam-source-changed": z.looseObject({
      roomId: z.string(),
      assetId: optional(z.string()),
      /** The epoch that the new source starts. */
      epoch: optional(z.number()),
      damStats: optional(DamMetadata),
    }),
    /** The file's FairPlay manifest is available now. */
    "dam-content-anchored": z.object({ roomId: z.string(), assetId: z.string() }),
    "dam-duration-updated": z.object({
      roomId: z.string(),
      assetId: z.string(),
      duration: z.number(),
      durationFinal: optional(z.boolean()),
    }),
  },
};

export type PlaybackRecord = z.output<typeof PlaybackRecord>;
export type PlaybackRecordCommand = z.output<typeof PlaybackRecordCommand>;
export type PlaybackRecordReply = z.output<typeof PlaybackRecordReply>;
