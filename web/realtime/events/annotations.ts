import { z } from "zod";
import { ANNOTATION_PROVIDER_NAMES, type AnnotationProvider } from "../../stores/vocabulary";

/** Drawings that the presenter's page saves in the review tool. */
export const AnnotationWritebackEvent = {
  REGISTER: "annotation-writeback-register",
  UNREGISTER: "annotation-writeback-unregister",
  REQUEST: "annotation-writeback-request",
  RESULT: "annotation-writeback-result",
  QUERY: "annotation-writeback-query",
  STATE: "annotation-writeback-state",
  COMMIT: "annotation-commit",
} as const;

/** The review tool's timed comments, shared by the presenter's page. */
export const SourceAnnotationsEvent = {
  PUBLISH: "source-annotations-publish",
  IMAGE: "source-annotations-image",
  CLEAR: "source-annotations-clear",
  QUERY: "source-annotations-query",
  STATE: "source-annotations-state",
  IMAGE_GET: "source-annotations-image-get",
} as const;

/** Of the data URL of an image, in characters. */
export const MAX_ANNOTATION_IMAGE_LENGTH = 900_000;

/**
 * An image as one page hands it to others. Only raster formats: an SVG or a page would run its
 * script in the application's own origin once somebody opens it.
 */
export const AnnotationImage = z
  .string()
  .max(MAX_ANNOTATION_IMAGE_LENGTH)
  .regex(/^data:image\/(?:jpeg|png|webp|gif);base64,[A-Za-z0-9+/]+={0,2}$/)
  // `atob` throws for incomplete base64.
  .refine((dataUrl) => (dataUrl.length - dataUrl.indexOf(",") - 1) % 4 === 0);

const Provider = z.enum(Object.keys(ANNOTATION_PROVIDER_NAMES) as [AnnotationProvider]);

/** Fractions of the picture, from its top left corner. */
const CommittedStroke = z.object({
  color: z.string().max(100),
  /** Of the picture's shorter side. */
  width: z.number(),
  points: z.array(z.tuple([z.number(), z.number()])).max(120),
});
const CommittedText = z.object({
  text: z.string().max(200),
  color: z.string().max(100),
  x: z.number(),
  y: z.number(),
  /** Of the picture's height. */
  size: z.number(),
});

/** What somebody drew in one go. */
const drawing = {
  /** The room that it was drawn on. */
  streamId: z.string(),
  annotationId: z.string().min(1).max(100),
  mediaTimeSec: z.number().nonnegative(),
  strokeCount: z.number(),
  strokes: z.array(CommittedStroke).max(50),
  texts: z.array(CommittedText).max(20).optional(),
};

export const AnnotationCommit = z.object({
  ...drawing,
  /** The frame with the drawing. The service refuses what is no `AnnotationImage`. */
  imageDataUrl: z.string().optional(),
});
export type AnnotationCommit = z.infer<typeof AnnotationCommit>;

export const AnnotationWritebackRequest = z.looseObject({
  ...drawing,
  imageDataUrl: AnnotationImage.optional().catch(undefined),
  authorSocketId: z.string(),
  author: z.object({ name: z.string(), email: z.string().nullish(), isGuest: z.boolean() }),
  /** Passed on to the tool unchanged. */
  context: z.record(z.string(), z.unknown()),
});
export type AnnotationWritebackRequest = z.infer<typeof AnnotationWritebackRequest>;

const savedFor = { authorSocketId: z.string(), annotationId: z.string() };
export const AnnotationWritebackResult = z.discriminatedUnion("ok", [
  z.object({ ...savedFor, ok: z.literal(true), noteUrl: z.string() }),
  z.object({ ...savedFor, ok: z.literal(false), error: z.string() }),
]);
export type AnnotationWritebackResult = z.infer<typeof AnnotationWritebackResult>;

export const SourceAnnotation = z.object({
  id: z.string(),
  mediaTimeSec: z.number().nonnegative(),
  author: z.string().optional(),
  createdAt: z.string().optional(),
  text: z.string().optional(),
  attachments: z.array(z.object({ id: z.string(), name: z.string(), viewable: z.boolean() })),
});

const ownRoom = { roomId: z.string() };
const watchedRoom = { streamId: z.string() };

export const annotationEvents = {
  toService: {
    // From the presenter's page.
    [AnnotationWritebackEvent.REGISTER]: z.object({ ...ownRoom, provider: Provider }),
    [AnnotationWritebackEvent.UNREGISTER]: z.object(ownRoom),
    [AnnotationWritebackEvent.RESULT]: AnnotationWritebackResult,
    [SourceAnnotationsEvent.PUBLISH]: z.object({
      ...ownRoom,
      provider: Provider,
      annotations: z.array(SourceAnnotation),
      untimed: z.number(),
    }),
    [SourceAnnotationsEvent.IMAGE]: z.object({
      ...ownRoom,
      attachmentId: z.string(),
      dataUrl: AnnotationImage,
    }),
    [SourceAnnotationsEvent.CLEAR]: z.object(ownRoom),

    // From a viewer's page.
    [AnnotationWritebackEvent.QUERY]: z.object(watchedRoom),
    [AnnotationWritebackEvent.COMMIT]: AnnotationCommit,
    [SourceAnnotationsEvent.QUERY]: z.object(watchedRoom),
    [SourceAnnotationsEvent.IMAGE_GET]: z.object({ ...watchedRoom, attachmentId: z.string() }),
  },
  toPage: {
    [AnnotationWritebackEvent.REQUEST]: AnnotationWritebackRequest,
    [AnnotationWritebackEvent.STATE]: z.looseObject({
      ...watchedRoom,
      enabled: z.boolean(),
      provider: Provider.nullish(),
    }),
    /** To the author's page. */
    [AnnotationWritebackEvent.RESULT]: z.looseObject({
      provider: Provider.nullish(),
      ok: z.boolean(),
      error: z.string().nullish(),
    }),
    [SourceAnnotationsEvent.STATE]: z.looseObject({
      ...watchedRoom,
      provider: Provider.nullish(),
      annotations: z.array(SourceAnnotation).nullish(),
    }),
  },
};

/** How the service acknowledges these events. */
export const annotationAcks = {
  /** The presenter's registration, comments and images. */
  presenter: z.looseObject({ ok: z.boolean(), error: z.string().nullish() }),
  [AnnotationWritebackEvent.QUERY]: z.looseObject({ enabled: z.boolean(), provider: Provider.nullish() }),
  [AnnotationWritebackEvent.COMMIT]: z.looseObject({ forwarded: z.boolean(), reason: z.string().nullish() }),
  [SourceAnnotationsEvent.QUERY]: z.looseObject({
    provider: Provider.nullish(),
    annotations: z.array(SourceAnnotation).nullish(),
  }),
  [SourceAnnotationsEvent.IMAGE_GET]: z.looseObject({
    dataUrl: AnnotationImage.optional(),
    pending: z.boolean().optional(),
  }),
};
