import { z } from "zod";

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

export type PlaybackRecord = z.infer<typeof PlaybackRecord>;
