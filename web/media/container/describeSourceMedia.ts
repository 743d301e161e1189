import { fileExtensionOf } from "../../analytics/fileExtension";
import type { SourceMediaDescriptor } from "../../stores/sourceMedia";
import { transferClass } from "../info/transferClass";
import {
  AUDIO_CODEC_BY_FOURCC,
  CHROMA_FORMAT_NAMES,
  COLOUR_PRIMARIES_NAMES,
  H264_PROFILE_NAMES,
  HEVC_PROFILE_NAMES,
  MATRIX_NAMES,
  PRORES_PROFILE_BY_FOURCC,
  TRANSFER_NAMES,
  VIDEO_CODEC_BY_FOURCC,
} from "./codecTables";
import type { ColourDescription } from "./parameterSets";
import { readMovie } from "./parseMoov";
import { type MovTrack, type ParsedMovie, totalSamples, trackSeconds } from "./sampleTable";
import type { SourceFile } from "./sourceFile";

const MP4_CONTAINER_EXTENSIONS = ["mov", "mp4", "m4a", "3gp", "3g2", "mj2"];
const H264_8_BIT_PROFILES = [66, 77, 88, 100];
const H264_420_PROFILES = [...H264_8_BIT_PROFILES, 110];

export interface Mp4SourceProbe {
  /** The length of the video's sample table; 0 when unknown. */
  durationSec: number;
  sourceMedia: SourceMediaDescriptor | null;
}

/** Describes an MP4 or MOV from its moov alone. Never rejects. */
export async function probeMp4SourceMedia(file: SourceFile): Promise<Mp4SourceProbe> {
  const parsed = await readMovie(file).catch(() => null);
  if (!parsed) return { durationSec: 0, sourceMedia: null };
  const duration = parsed.videoTrack ? trackSeconds(parsed.videoTrack) : 0;
  const sourceMedia = describeSourceMedia({ parsed, fileName: file.name, fileSize: file.size, duration });
  return { durationSec: duration, sourceMedia };
}

export async function probeMp4Duration(file: SourceFile): Promise<number> {
  return (await probeMp4SourceMedia(file)).durationSec;
}

export function describeSourceMedia(source: {
  parsed: ParsedMovie | null;
  fileName: string;
  fileSize: number;
  /** In seconds. */
  duration?: number;
}): SourceMediaDescriptor {
  const { parsed, fileName, fileSize, duration = 0 } = source;
  const audio = parsed?.audioTrack;
  return withoutUnknown({
    sourceContainer: containerFromFileName(fileName),
    sourceBitrate: Math.round((fileSize * 8) / duration),
    ...(parsed?.videoTrack && describeVideo(parsed.videoTrack)),
    sourceAudioCodec: audio ? AUDIO_CODEC_BY_FOURCC[audio.codecFourCC] : undefined,
    sourceAudioChannels: audio?.channelCount,
    sourceAudioSampleRate: plausibleSampleRate(audio?.sampleRate),
  });
}

/** Drops unset fields, and numbers that are not finite and positive. */
export function withoutUnknown<Media extends SourceMediaDescriptor>(fields: Media): Media {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) =>
      typeof value === "number" ? Number.isFinite(value) && value > 0 : value !== undefined,
    ),
  ) as Media;
}

const MP4_COLOUR_NAMES = {
  primaries: COLOUR_PRIMARIES_NAMES,
  transfer: TRANSFER_NAMES,
  matrix: MATRIX_NAMES,
};

export function describeColour(
  colour: Partial<ColourDescription> = {},
  names = MP4_COLOUR_NAMES,
): SourceMediaDescriptor {
  const { primaries = -1, transfer = -1, matrix = -1, fullRange } = colour;
  const transferName = names.transfer[transfer];
  return {
    sourceColorPrimaries: names.primaries[primaries],
    sourceColorTransfer: transferName,
    sourceColorSpace: names.matrix[matrix],
    sourceColorRange: fullRange === undefined ? undefined : fullRange ? "pc" : "tv",
    sourceHdr: transferName === undefined ? undefined : transferClass(transferName) !== undefined,
  };
}

export const plausibleSampleRate = (hertz = 0) =>
  hertz >= 1000 && hertz <= 768_000 ? Math.round(hertz) : undefined;

export const plausibleFps = (fps: number) =>
  fps > 0 && fps <= 1000 ? Math.round(fps * 1000) / 1000 : undefined;

function containerFromFileName(fileName: string): string | undefined {
  const extension = fileExtensionOf(fileName);
  return extension === undefined || MP4_CONTAINER_EXTENSIONS.includes(extension) ? extension : "mov";
}

function describeVideo(track: MovTrack): SourceMediaDescriptor {
  const codec = VIDEO_CODEC_BY_FOURCC[track.codecFourCC];
  const isH264Profile = (profiles: number[]) =>
    codec === "h264" && profiles.includes(track.videoProfileIdc ?? 0);
  const bitDepth = track.videoBitDepth ?? (isH264Profile(H264_8_BIT_PROFILES) ? 8 : undefined);
  const chroma = isH264Profile(H264_420_PROFILES) ? "420" : CHROMA_FORMAT_NAMES[track.chromaFormatIdc ?? 0];
  return {
    sourceVideoCodec: codec,
    sourceVideoProfile: profileName(codec, track),
    sourceWidth: track.width,
    sourceHeight: track.height,
    sourceFps: fpsFromStts(track),
    sourceBitDepth: bitDepth,
    sourceChromaSubsampling: chroma,
    sourcePixelFormat: bitDepth && chroma ? `yuv${chroma}p${bitDepth > 8 ? `${bitDepth}le` : ""}` : undefined,
    ...describeColour(track.colour),
    sourceHdr: hdrFromTrack(track),
  };
}

/** Undefined where nothing tells. */
const hdrFromTrack = ({ dolbyVision, colour }: MovTrack) =>
  dolbyVision ? true : describeColour(colour).sourceHdr;

function profileName(codec: string | undefined, track: MovTrack): string | undefined {
  const { codecFourCC, videoProfileIdc = 0, videoConstraintFlags = 0 } = track;
  if (codec === "prores") return PRORES_PROFILE_BY_FOURCC[codecFourCC];
  if (codec === "hevc") return HEVC_PROFILE_NAMES[videoProfileIdc];
  if (codec !== "h264") return undefined;
  const isConstrainedBaseline = videoProfileIdc === 66 && (videoConstraintFlags & 0x40) !== 0;
  return isConstrainedBaseline ? "Constrained Baseline" : H264_PROFILE_NAMES[videoProfileIdc];
}

function fpsFromStts(track: MovTrack): number | undefined {
  const samples = totalSamples(track.stts);
  return samples > 1 ? plausibleFps(samples / trackSeconds(track)) : undefined;
}
