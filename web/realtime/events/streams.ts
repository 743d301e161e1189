import { z } from "zod";
import { DamMetadata, DrmConfig } from "./files";

// Events between a meeting's pages and the service about live streams.

const roomId = z.string().regex(/^\d+$/);

/** Parts of the description are read where they are used; the service passes it on as it came. */
const MediaInfo = z.looseObject({
  source: z.looseObject({}).optional(),
  sending: z.looseObject({}).optional(),
});

/** A 3D scene, with its shared perspective as it was when the message was sent. */
const MirisMetadata = z.looseObject({
  assetId: z.string(),
  sharedOrientationControl: z.boolean().optional(),
  orientation: z.object({ x: z.number(), y: z.number(), z: z.number() }).nullish(),
  /** The service's ordering stamp. */
  orientationUpdatedAt: z.number().nullish(),
  cameraDistance: z.number().nullish(),
});

const RoomWatermark = z.object({
  text: z.string(),
  /** Fractions of the video. */
  position: z.object({ x: z.number(), y: z.number() }),
  size: z.enum(["small", "medium", "large"]),
});

/** How far a viewer has got with a presentation. */
const ViewerReport = z.object({
  state: z.enum(["loading", "stalled", "playing", "blocked"]),
  issues: z.array(z.string()).optional(),
  stats: z.looseObject({}).optional(),
  media: z.looseObject({}).optional(),
});

export const StreamEntry = z.looseObject({
  roomId,
  userId: z.string(),
  userName: z.string(),
  userEmail: z.string().nullish(),
  streamType: z.enum(["webrtc", "dam", "miris", "mediapackage", "buffered-screenshare"]),
  permissionRole: z.enum(["viewer", "admin"]).nullish(),
  canPresent: z.boolean().nullish(),
  colorTransfer: z.enum(["hlg", "pq"]).nullish(),
  hdrPeakNits: z.number().nullish(),
  forensicWatermarkEnabled: z.boolean().nullish(),
  drmEnabled: z.boolean().nullish(),
  sourceApp: z.string().nullish(),
  servers: z.array(z.looseObject({ region: z.string() })).optional(),
  damMetadata: DamMetadata.nullish(),
  mirisMetadata: MirisMetadata.nullish(),
  mediaInfo: MediaInfo.nullish(),
});

export const WatchAnswer = z.looseObject({
  roomId,
  userId: z.string(),
  pin: z.string().nullish(),
  streamType: StreamEntry.shape.streamType,
  server: z.looseObject({ wsUrl: z.string() }).nullish(),
  sourceType: z.string().nullish(),
  /** On the media server; buffered screenshares only. */
  streamId: z.string().nullish(),
  watermark: RoomWatermark.nullish(),
  webrtcPlaybackState: z.looseObject({}).nullish(),
  drmConfig: DrmConfig.nullish(),
  damMetadata: DamMetadata.nullish(),
  mirisMetadata: MirisMetadata.nullish(),
  forensicHlsUrl: z.string().nullish(),
  fairplayManifestUrl: z.string().nullish(),
});

const ViewerEntry = ViewerReport.extend({
  userId: z.string(),
  participant: z.looseObject({ name: z.string().optional() }).optional(),
});

const Watermark = z.object({
  roomId,
  text: z.string(),
  positionX: z.number(),
  positionY: z.number(),
  size: RoomWatermark.shape.size,
});

/** The state of a file that is presented in real time, or word that there is none any more. */
const WebrtcPlaybackState = z.looseObject({
  roomId,
  cleared: z.boolean().optional(),
  currentTime: z.number().optional(),
  duration: z.number().optional(),
  isPlaying: z.boolean().optional(),
  isLooping: z.boolean().optional(),
  sourceType: z.string().optional(),
  /** Milliseconds of the service's clock. */
  updatedAt: z.number().optional(),
  fileId: z.string().optional(),
  persistOnly: z.boolean().optional(),
});

export const streamEvents = {
  toService: {
    "request-streams-sync": z.object({}),
    "watch-stream": z.object({
      roomId,
      displayName: z.string().nullish(),
      deviceType: z.string().nullish(),
      operatingSystem: z.string().nullish(),
    }),
    "viewer-stream-state": z.union([ViewerReport.extend({ roomId }), z.object({ roomId: z.null() })]),
    "get-stream-viewer-counts": z.object({}),
    "report-no-publisher": z.object({ roomId }),
    /** From the presenter only. A text of blanks takes the watermark away. */
    "update-watermark": Watermark,
    "webrtc-playback-state": WebrtcPlaybackState,
  },
  toPage: {
    "streams-sync": z.object({ type: z.string(), streams: z.array(StreamEntry).default([]) }),
    "stream-started": StreamEntry,
    "stream-stopped": z.object({
      roomId,
      publisherId: z.string().optional(),
      reason: z.string().optional(),
      cause: z.string().optional(),
    }),
    /** An absent `mediaInfo` leaves the known one in place; an empty one removes it. */
    "stream-info-updated": z.object({
      roomId,
      colorTransfer: StreamEntry.shape.colorTransfer,
      hdrPeakNits: z.number().nullish(),
      mediaInfo: MediaInfo.nullish(),
    }),
    "watermark-updated": Watermark,
    "webrtc-playback-state": WebrtcPlaybackState,
    "miris-shared-orientation-control": z.looseObject({
      roomId,
      sharedOrientationControl: z.boolean().default(false),
    }),
    "stream-ready": WatchAnswer,
    "watch-stream-error": z.looseObject({
      roomId: roomId.nullish(),
      code: z.string().nullish(),
      error: z.string().default(""),
    }),
    "stream-viewer-counts": z.object({
      counts: z
        .array(
          z.object({
            roomId,
            active: z.number(),
            total: z.number(),
            viewers: z.array(ViewerEntry).optional(),
          }),
        )
        .default([]),
    }),
    "stream-auto-linked": z.object({ userId: z.string() }),
    "stream-blocked": z.object({
      publisherId: z.string(),
      code: z.string().nullish(),
      reason: z.string().nullish(),
      message: z.string().nullish(),
    }),
    "stream-superseded": z.object({ oldRoomId: roomId, reason: z.string().nullish() }),
  },
};

export type StreamEntry = z.infer<typeof StreamEntry>;
export type MirisMetadata = z.infer<typeof MirisMetadata>;
export type WatchAnswer = z.infer<typeof WatchAnswer>;
export type RoomWatermark = z.infer<typeof RoomWatermark>;
export type WebrtcPlaybackState = z.infer<typeof WebrtcPlaybackState>;
export type ViewerReport = z.infer<typeof ViewerReport>;
export type ViewerEntry = z.infer<typeof ViewerEntry>;
