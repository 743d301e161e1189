import * as z from "zod/mini";
import { listOf, listOrEmpty, optional, withDefault } from "../../lib/schemaFields";
import { StreamMode } from "../../stores/vocabulary";
import { DamMetadata, DrmConfig } from "./files";

// Events between a meeting's pages and the service about live streams.

const roomId = z.string().check(z.regex(/^\d+$/));

/** Parts of the description are read where they are used; the service passes it on as it came. */
const MediaInfo = z.looseObject({
  source: optional(z.looseObject({})),
  sending: optional(z.looseObject({})),
});

/** A 3D scene, with its shared perspective as it was when the message was sent. */
const MirisMetadata = z.looseObject({
  assetId: z.string(),
  sharedOrientationControl: optional(z.boolean()),
  orientation: optional(z.object({ x: z.number(), y: z.number(), z: z.number() })),
  /** The service's ordering stamp. */
  orientationUpdatedAt: optional(z.number()),
  cameraDistance: optional(z.number()),
});

const WatermarkSize = z.enum(["small", "medium", "large"]);
/** Fractions of the video. */
const DEFAULT_WATERMARK_POSITION = { x: 0.5, y: 0.85 };

const RoomWatermark = z.object({
  text: z.string(),
  position: withDefault(z.object({ x: z.number(), y: z.number() }), DEFAULT_WATERMARK_POSITION),
  size: withDefault(WatermarkSize, "small"),
});

/** Passed on as it came. */
const Details = z.looseObject({}) as z.ZodMiniType<Record<string, unknown>, object>;

/** How far a viewer has got with a presentation. */
const ViewerStreamState = z.object({
  state: z.enum(["loading", "stalled", "playing", "blocked"]),
  issues: z.optional(z.array(z.string())),
  stats: z.optional(Details),
  media: z.optional(Details),
});

const StreamType = z.enum(StreamMode);

export const StreamEntry = z.looseObject({
  roomId,
  userId: z.string(),
  userName: withDefault(z.string(), ""),
  userEmail: optional(z.string()),
  streamType: StreamType,
  permissionRole: optional(z.enum(["viewer", "admin"])),
  canPresent: optional(z.boolean()),
  colorTransfer: optional(z.enum(["hlg", "pq"])),
  hdrPeakNits: optional(z.number()),
  /** An odd value drops the stream: it may need marks, and must not be shown without them. */
  forensicWatermarkEnabled: z.nullish(z.boolean()),
  drmEnabled: optional(z.boolean()),
  sourceApp: optional(z.string()),
  servers: optional(listOf(z.looseObject({ region: optional(z.string()) }))),
  damMetadata: optional(DamMetadata),
  mirisMetadata: optional(MirisMetadata),
  mediaInfo: optional(MediaInfo),
});

export const WatchAnswer = z.looseObject({
  roomId,
  userId: withDefault(z.string(), ""),
  pin: optional(z.string()),
  streamType: StreamType,
  server: optional(z.looseObject({ wsUrl: z.string() })),
  sourceType: optional(z.string()),
  /** On the media server; buffered screenshares only. */
  streamId: optional(z.string()),
  watermark: optional(RoomWatermark),
  webrtcPlaybackState: optional(z.looseObject({})),
  drmConfig: optional(DrmConfig),
  damMetadata: optional(DamMetadata),
  mirisMetadata: optional(MirisMetadata),
  forensicHlsUrl: optional(z.string()),
  fairplayManifestUrl: optional(z.string()),
});

/** What the service passes on of a viewer's report. */
const ViewerEntry = z.object({
  userId: z.string(),
  /** A newer page may report other states than this one. */
  state: z.string(),
  issues: optional(z.array(z.string())),
  stats: optional(Details),
  media: optional(Details),
  participant: optional(z.looseObject({ name: optional(z.string()) })),
});

/** The state of a file that is presented in real time, or word that there is none any more. */
const WebrtcPlaybackState = z.looseObject({
  roomId,
  cleared: optional(z.boolean()),
  currentTime: optional(z.number()),
  duration: optional(z.number()),
  isPlaying: optional(z.boolean()),
  isLooping: optional(z.boolean()),
  sourceType: optional(z.string()),
  /** Milliseconds of the service's clock. */
  updatedAt: optional(z.number()),
  fileId: optional(z.string()),
  persistOnly: optional(z.boolean()),
});

export const streamEvents = {
  toService: {
    "request-streams-sync": z.object({}),
    "watch-stream": z.object({
      roomId,
      displayName: z.nullish(z.string()),
      deviceType: z.nullish(z.string()),
      operatingSystem: z.nullish(z.string()),
    }),
    "viewer-stream-state": z.union([z.extend(ViewerStreamState, { roomId }), z.object({ roomId: z.null() })]),
    "get-stream-viewer-counts": z.object({}),
    "report-no-publisher": z.object({ roomId }),
    /** From the presenter only. A text of blanks takes the watermark away. */
    "update-watermark": z.object({
      roomId,
      text: z.string(),
      positionX: z.number(),
      positionY: z.number(),
      size: WatermarkSize,
    }),
    "webrtc-playback-state": WebrtcPlaybackState,
  },
  toPage: {
    "streams-sync": z.object({ type: z.string(), streams: listOrEmpty(StreamEntry) }),
    "stream-started": StreamEntry,
    "stream-stopped": z.object({
      roomId,
      publisherId: optional(z.string()),
      reason: optional(z.string()),
      cause: optional(z.string()),
    }),
    /** An absent `mediaInfo` leaves the known one in place; an empty one removes it. */
    "stream-info-updated": z.object({
      roomId,
      colorTransfer: StreamEntry.shape.colorTransfer,
      hdrPeakNits: optional(z.number()),
      mediaInfo: optional(MediaInfo),
    }),
    "watermark-updated": z.object({
      roomId,
      text: z.string(),
      positionX: withDefault(z.number(), DEFAULT_WATERMARK_POSITION.x),
      positionY: withDefault(z.number(), DEFAULT_WATERMARK_POSITION.y),
      size: RoomWatermark.shape.size,
    }),
    "webrtc-playback-state": WebrtcPlaybackState,
    "miris-shared-orientation-control": z.looseObject({
      roomId,
      sharedOrientationControl: withDefault(z.boolean(), false),
    }),
    "stream-ready": WatchAnswer,
    "watch-stream-error": z.looseObject({
      roomId: optional(roomId),
      code: optional(z.string()),
      error: withDefault(z.string(), ""),
    }),
    "stream-viewer-counts": z.object({
      counts: listOrEmpty(
        z.object({
          roomId,
          active: z.number(),
          total: z.number(),
          viewers: optional(listOf(ViewerEntry)),
        }),
      ),
    }),
    "stream-auto-linked": z.object({ userId: z.string() }),
    "stream-blocked": z.object({
      publisherId: z.string(),
      code: optional(z.string()),
      reason: optional(z.string()),
      message: optional(z.string()),
    }),
    "stream-superseded": z.object({ oldRoomId: roomId, reason: optional(z.string()) }),
  },
};

export type StreamEntry = z.output<typeof StreamEntry>;
export type MirisMetadata = z.output<typeof MirisMetadata>;
export type WatchAnswer = z.output<typeof WatchAnswer>;
export type RoomWatermark = z.output<typeof RoomWatermark>;
export type WebrtcPlaybackState = z.output<typeof WebrtcPlaybackState>;
export type ViewerStreamState = z.output<typeof ViewerStreamState>;
export type ViewerEntry = z.output<typeof ViewerEntry>;

export const isDesktopApp = ({ sourceApp }: StreamEntry): boolean => sourceApp?.toLowerCase() === "desktop";
