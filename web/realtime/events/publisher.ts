import { z } from "zod";

const colourFacts = {
  colorTransfer: z.enum(["hlg", "pq"]).optional(),
  /** Only with "pq". */
  hdrPeakNits: z.number().positive().optional(),
};

const label = z.string().max(200);

const VideoInfo = z
  .object({
    width: z.number(),
    height: z.number(),
    fps: z.number(),
    codec: label,
    profile: label,
    bitDepth: z.number(),
    transfer: z.enum(["sdr", "hlg", "pq"]),
    peakNits: z.number(),
  })
  .partial();
export type VideoInfo = z.infer<typeof VideoInfo>;

const AudioInfo = z
  .object({
    codec: label,
    channels: z.number(),
    sampleRate: z.number(),
    bitrateKbps: z.number(),
    /** The source has no audio; silence is sent. */
    silent: z.literal(true),
  })
  .partial();
export type AudioInfo = z.infer<typeof AudioInfo>;

const MediaSide = z.object({ video: VideoInfo, audio: AudioInfo }).partial();

/** Events that a presenting page sends, and those that viewers receive about its source. */
export const publisherEvents = {
  toService: {
    "publisher-heartbeat": z.object({}),
    "publisher-ready": z.looseObject({
      sourceType: z.enum(["desktop", "meeting-room"]).optional(),
      ...colourFacts,
    }),
    /** Browser publishers add the description of the source and of what they send. */
    "publisher-source-update": z.looseObject({
      ...colourFacts,
      mediaInfo: z.object({ source: MediaSide, sending: MediaSide }).partial().optional(),
    }),
    "switch-source": z.looseObject({ sourceType: z.string().optional() }),
  },
  toPage: {
    "switch-source": z.looseObject({
      roomId: z.union([z.string(), z.number()]).transform(String),
      sourceType: z.string().optional(),
    }),
  },
};
