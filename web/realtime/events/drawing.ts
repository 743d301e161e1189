import { z } from "zod";

export const MAX_ANNOTATION_TEXT_LENGTH = 200;
export const MAX_STROKE_POINTS = 2000;

export const DrawingEvent = { STROKE_COMPLETE: "draw-stroke", CLEAR_ALL: "clear-all" } as const;

/** Fractions of the displayed picture, from its top left corner. */
const StrokePoint = z.object({ x: z.number(), y: z.number(), timestamp: z.number().default(0) });
export type StrokePoint = z.infer<typeof StrokePoint>;

const fraction = z.number().positive().max(1).optional().catch(undefined);

/** One line or one text. Every viewer repaints it many times, so its size is capped on receipt. */
export const StrokeRecord = z.object({
  id: z.string().min(1),
  userId: z.string().default(""),
  /** The meeting. */
  roomId: z.string().default(""),
  /** The presentation's room. */
  streamId: z.string().optional(),
  color: z.string().max(100).optional().catch(undefined),
  /** Of the shorter side of the video element. */
  width: fraction,
  points: z
    .array(StrokePoint)
    .min(1)
    .transform((points) => points.slice(0, MAX_STROKE_POINTS)),
  /** Milliseconds from `createdAt`; with 0 the mark stays. */
  ttl: z.number(),
  /** On the service's clock. */
  createdAt: z.number(),
  kind: z.literal("text").optional().catch(undefined),
  text: z
    .string()
    .transform((text) => text.slice(0, MAX_ANNOTATION_TEXT_LENGTH))
    .optional(),
  /** Of the picture's height. */
  fontSize: fraction,
});
export type StrokeRecord = z.output<typeof StrokeRecord>;

const envelope = {
  /** The meeting. */
  roomId: z.string().optional(),
  userId: z.string().optional(),
  streamId: z.string().optional(),
  timestamp: z.number().optional(),
};

const relayed = {
  [DrawingEvent.STROKE_COMPLETE]: z.looseObject({ ...envelope, stroke: StrokeRecord }),
  [DrawingEvent.CLEAR_ALL]: z.looseObject({ ...envelope, initiatorId: z.string().optional() }),
};

/** Lines and texts that participants draw over a presentation. */
export const drawingEvents = {
  toService: relayed,
  toPage: {
    ...relayed,
    "sync-strokes": z.looseObject({
      streamId: z.string().optional(),
      // One broken record must not cost the others.
      strokes: z
        .array(z.unknown())
        .transform((records) => records.flatMap((record) => StrokeRecord.safeParse(record).data ?? [])),
    }),
  },
};
