import * as z from "zod/mini";
import { optional } from "../../lib/schemaFields";

const colourFacts = {
  colorTransfer: z.optional(z.enum(["hlg", "pq"])),
  /** Only with "pq". */
  hdrPeakNits: z.optional(z.number().check(z.positive())),
};

const label = z.string().check(z.maxLength(200));

const VideoInfo = z.partial(
  z.object({
    width: z.number(),
    height: z.number(),
    fps: z.number(),
    codec: label,
    profile: label,
    bitDepth: z.number(),
    transfer: z.enum(["sdr", "hlg", "pq"]),
    primaries: label,
    peakNits: z.number(),
  }),
);
export type VideoInfo = z.output<typeof VideoInfo>;

const AudioInfo = z.partial(
  z.object({
    codec: label,
    channels: z.number(),
    sampleRate: z.number(),
    bitrateKbps: z.number(),
    /** The source has no audio; silence is sent. */
    silent: z.literal(true),
  }),
);
export type AudioInfo = z.output<typeof AudioInfo>;

const MediaSide = z.partial(z.object({ video: VideoInfo, audio: AudioInfo }));

/** Events that a presenting page sends, and those that viewers receive about its source. */
export const publisherEvents = {
  toService: {
    "publisher-heartbeat": z.object({}),
    "publisher-ready": z.object({
      sourceType: z.optional(z.enum(["desktop", "meeting-room"])),
      ...colourFacts,
    }),
    /** Browser publishers add the description of the source and of what they send. */
    "publisher-source-update": z.object({
      ...colourFacts,
      mediaInfo: z.optional(z.partial(z.object({ source: MediaSide, sending: MediaSide }))),
    }),
    "switch-source": z.object({ sourceType: z.optional(z.string()) }),
  },
  toPage: {
    "switch-source": z.looseObject({
      roomId: z.pipe(z.union([z.string(), z.number()]), z.transform(String)),
      sourceType: optional(z.string()),
    }),
  },
};
