import * as z from "zod/mini";
import { listOf, listOrEmpty, optional } from "../../lib/schemaFields";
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

/**
 * Lines that follow each other within this time belong to one note, which is sent afterwards, or as soon as the paused
 * frame has changed. The presenter's page tells by it which film a note is about.
 */
export const COMMIT_DELAY_MS = 3_000;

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
export const AnnotationImage = z.string().check(
  z.maxLength(MAX_ANNOTATION_IMAGE_LENGTH),
  z.regex(/^data:image\/(?:jpeg|png|webp|gif);base64,[A-Za-z0-9+/]+={0,2}$/),
  // `atob` throws for incomplete base64.
  z.refine((dataUrl) => (dataUrl.length - dataUrl.indexOf(",") - 1) % 4 === 0),
);

const Provider = z.enum(Object.keys(ANNOTATION_PROVIDER_NAMES) as [AnnotationProvider]);

/** Fractions of the picture, from its top left corner. */
const CommittedStroke = z.object({
  color: z.string().check(z.maxLength(100)),
  /** Of the picture's shorter side. */
  width: z.number(),
  points: z.array(z.tuple([z.number(), z.number()])).check(z.maxLength(120)),
});
const CommittedText = z.object({
  text: z.string().check(z.maxLength(200)),
  color: z.string().check(z.maxLength(100)),
  x: z.number(),
  y: z.number(),
  /** Of the picture's height. */
  size: z.number(),
});

/** What somebody drew in one go. */
const drawing = {
  /** The room that it was drawn on. */
  streamId: z.string(),
  annotationId: z.string().check(z.minLength(1), z.maxLength(100)),
  mediaTimeSec: z.number().check(z.nonnegative()),
  strokeCount: z.number(),
  strokes: z.array(CommittedStroke).check(z.maxLength(50)),
  texts: z.optional(z.array(CommittedText).check(z.maxLength(20))),
};

export const AnnotationCommit = z.object({
  ...drawing,
  /** The frame with the drawing. The service refuses what is no `AnnotationImage`. */
  imageDataUrl: optional(z.string()),
});
export type AnnotationCommit = z.output<typeof AnnotationCommit>;

export const AnnotationWritebackRequest = z.looseObject({
  ...drawing,
  imageDataUrl: optional(AnnotationImage),
  authorSocketId: z.string(),
  author: z.object({ name: z.string(), email: optional(z.string()), isGuest: z.boolean() }),
  /** Passed on to the tool unchanged. */
  context: z.record(z.string(), z.unknown()),
});
export type AnnotationWritebackRequest = z.output<typeof AnnotationWritebackRequest>;

const savedFor = { authorSocketId: z.string(), annotationId: z.string() };
export const AnnotationWritebackResult = z.discriminatedUnion("ok", [
  z.object({ ...savedFor, ok: z.literal(true), noteUrl: z.string() }),
  z.object({ ...savedFor, ok: z.literal(false), error: z.string() }),
]);
export type AnnotationWritebackResult = z.output<typeof AnnotationWritebackResult>;

export const SourceAnnotation = z.object({
  id: z.string(),
  mediaTimeSec: z.number().check(z.nonnegative()),
  author: optional(z.string()),
  createdAt: optional(z.string()),
  text: optional(z.string()),
  attachments: listOrEmpty(z.object({ id: z.string(), name: z.string(), viewable: z.boolean() })),
});

const SourceAnnotationState = z.looseObject({
  provider: optional(Provider),
  annotations: optional(listOf(SourceAnnotation)),
});
export type SourceAnnotationState = z.output<typeof SourceAnnotationState>;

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
      provider: optional(Provider),
    }),
    /** To the author's page. */
    [AnnotationWritebackEvent.RESULT]: z.looseObject({
      provider: optional(Provider),
      ok: z.boolean(),
      error: optional(z.string()),
    }),
    [SourceAnnotationsEvent.STATE]: z.extend(SourceAnnotationState, watchedRoom),
  },
};

/** How the service acknowledges these events. */
export const annotationAcks = {
  /** The presenter's registration, comments and images. */
  presenter: z.looseObject({ ok: z.boolean(), error: optional(z.string()) }),
  [AnnotationWritebackEvent.QUERY]: z.looseObject({ enabled: z.boolean(), provider: optional(Provider) }),
  [AnnotationWritebackEvent.COMMIT]: z.looseObject({ forwarded: z.boolean(), reason: optional(z.string()) }),
  [SourceAnnotationsEvent.QUERY]: SourceAnnotationState,
  [SourceAnnotationsEvent.IMAGE_GET]: z.looseObject({
    dataUrl: optional(AnnotationImage),
    pending: optional(z.boolean()),
  }),
};
