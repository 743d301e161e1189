import { z } from "zod";
import type { UploadedSourceMedia } from "../../../web/api/completeHlsUpload";

const any = z.unknown().optional();

/** What pages tell of a film's media. Nothing here uses it, but a field that isn't listed is refused. */
export const SourceMedia = {
  sourceContainer: any,
  sourceBitrate: any,
  sourceVideoCodec: any,
  sourceVideoProfile: any,
  sourceWidth: any,
  sourceHeight: any,
  sourceFps: any,
  sourceBitDepth: any,
  sourceChromaSubsampling: any,
  sourcePixelFormat: any,
  sourceColorPrimaries: any,
  sourceColorTransfer: any,
  sourceColorSpace: any,
  sourceColorRange: any,
  sourceHdr: any,
  sourceHdrPeakNits: any,
  sourceAudioCodec: any,
  sourceAudioChannels: any,
  sourceAudioSampleRate: any,
  videoTranscoded: any,
} satisfies Record<keyof UploadedSourceMedia, z.ZodType>;
