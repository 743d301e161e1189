import { z } from "zod";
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
  duration: z.number().nullish(),
  /** The end of what exists of a file that is still being uploaded. */
  availableUntil: z.number().nullish(),
  /** Nothing will be added to the file any more. */
  sealed: z.boolean(),
  seekId: z.string().nullish(),
  /** Moved to keep players together, not by a person. */
  anchorAuto: z.boolean().nullish(),
  progressive: z
    .looseObject({
      atServerMs: z.number(),
      assetPos: z.number(),
      /** In the player's own, partial playlist. */
      localPos: z.number(),
      seekId: z.string().nullish(),
    })
    .nullish(),
});

/** Flat on the wire: each action reads its own fields and ignores the others. */
export const PlaybackRecordCommand = z.object({
  v: z.number(),
  roomId: z.string(),
  action: z.enum(["sync", "play", "pause", "seek", "loop", "switch", "external", "ack", "progressive"]),
  /** Of the record that the sender holds. */
  epoch: z.number().optional(),
  /** Of the record that the sender holds; for "switch", the new source. */
  assetId: z.string().optional(),
  baseVersion: z.number().optional(),
  /** "play", "seek" and "progressive". */
  position: z.number().optional(),
  seekId: z.string().optional(),
  /** A "seek" that a player sends by itself, to bring the room back to it after a stall. */
  reanchor: z.boolean().optional(),
  pauseAtFileTime: z.number().optional(),
  fileFrame: z.number().optional(),
  /** A frame step is a "pause" with a direction. */
  step: z.enum(["forward", "backward"]).optional(),
  loop: z.boolean().optional(),
  /** "switch". */
  damType: z.string().optional(),
  /** "ack": the acknowledged version, and what the player shows. */
  version: z.number().optional(),
  reportedPos: z.number().optional(),
  duration: z.number().optional(),
  durationFinal: z.boolean().optional(),
  /** "progressive": where `position` lies in the sender's playlist. */
  localPos: z.number().optional(),
});

/** The acknowledgement of a command. */
export const PlaybackRecordReply = z.looseObject({
  ok: z.boolean(),
  reason: z.string().optional(),
  code: z.string().optional(),
  record: PlaybackRecord.optional(),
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
      actorUserId: z.string().nullish(),
      actorUserName: z.string().nullish(),
      position: z.number().nullish(),
    }),
    "playback-error": z.union([
      z.string(),
      z.looseObject({
        roomId: z.string().optional(),
        assetId: z.string().optional(),
        code: z.string().optional(),
      }),
    ]),
    "dam-source-changed": z.looseObject({
      roomId: z.string(),
      assetId: z.string().nullish(),
      /** The epoch that the new source starts. */
      epoch: z.number().nullish(),
      damStats: DamMetadata.nullish(),
    }),
    /** The file's FairPlay manifest is available now. */
    "dam-content-anchored": z.object({ roomId: z.string(), assetId: z.string() }),
    "dam-duration-updated": z.object({
      roomId: z.string(),
      assetId: z.string(),
      duration: z.number(),
      durationFinal: z.boolean().nullish(),
    }),
  },
};

export type PlaybackRecord = z.infer<typeof PlaybackRecord>;
export type PlaybackRecordCommand = z.infer<typeof PlaybackRecordCommand>;
export type PlaybackRecordReply = z.infer<typeof PlaybackRecordReply>;
