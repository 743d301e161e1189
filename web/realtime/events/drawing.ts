import * as z from "zod/mini";
import { listOf, optional, withDefault } from "../../lib/schemaFields";

export const MAX_ANNOTATION_TEXT_LENGTH = 200;
export const MAX_STROKE_POINTS = 2000;

export const DrawingEvent = { STROKE_COMPLETE: "draw-stroke", CLEAR_ALL: "clear-all" } as const;

/** Fractions of the displayed picture, from its top left corner. */
const StrokePoint = z.object({ x: z.number(), y: z.number(), timestamp: withDefault(z.number(), 0) });
export type StrokePoint = z.infer<typeof StrokePoint>;

const fraction = optional(z.number().check(z.positive(), z.maximum(1)));

/** One line or one text. Every viewer repaints it many times, so its size is capped on receipt. */
export const StrokeRecord = z.object({
  id: z.string().check(z.minLength(1)),
  userId: withDefault(z.string(), ""),
  /** The meeting. */
  roomId: withDefault(z.string(), ""),
  /** The presentation's room. */
  streamId: optional(z.string()),
  color: optional(z.string().check(z.maxLength(100))),
  /** Of the shorter side of the video element. */
  width: fraction,
  points: z.pipe(
    z.array(StrokePoint).check(z.minLength(1)),
    z.transform((points) => points.slice(0, MAX_STROKE_POINTS)),
  ),
  /** Milliseconds from `createdAt`; with 0 the mark stays. */
  ttl: z.number(),
  /** On the service's clock. */
  createdAt: z.number(),
  kind: optional(z.literal("text")),
  text: optional(
    z.pipe(
      z.string(),
      z.transform((text) => text.slice(0, MAX_ANNOTATION_TEXT_LENGTH)),
    ),
  ),
  /** Of the picture's height. */
  fontSize: fraction,
});
export type StrokeRecord = z.output<typeof StrokeRecord>;

const envelope = {
  /** The meeting. */
  roomId: optional(z.string()),
  userId: optional(z.string()),
  streamId: optional(z.string()),
  timestamp: optional(z.number()),
};

const DrawStrokeMessage = z.looseObject({ ...envelope, stroke: StrokeRecord });
const ClearAllMessage = z.looseObject({ ...envelope, initiatorId: optional(z.string()) });
const SyncStrokesMessage = z.looseObject({ streamId: optional(z.string()), strokes: listOf(StrokeRecord) });

const relayed = {
  [DrawingEvent.STROKE_COMPLETE]: DrawStrokeMessage,
  [DrawingEvent.CLEAR_ALL]: ClearAllMessage,
};

/** Lines and texts that participants draw over a presentation. */
export const drawingEvents = {
  toService: relayed,
  toPage: { ...relayed, "sync-strokes": SyncStrokesMessage },
};
