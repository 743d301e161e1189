import type { StreamingStatus } from "../../../src/shared/streamingStatus";
import type { AudioInfo, VideoInfo } from "../../realtime/events/publisher";
import type { SourceMediaDescriptor } from "../../stores/sourceMedia";
import { bitDepthFromCodecString, bitDepthFromProfileText } from "./bitDepth";
import { audioCodecLabel, CODEC_LABEL_MAX, videoCodecLabel } from "./codecLabels";
import { isHdrTransfer, type TransferClass, transferClass, transferClassOf } from "./transferClass";

export interface PublisherMediaFields extends SourceMediaDescriptor {
  outputWidth?: number;
  outputHeight?: number;
  outputFps?: number;
  outputVideoCodec?: string;
  outputVideoProfile?: string;
  /** Format parameters of the sent codec, as the session description has them. */
  outputVideoFmtp?: string;
  outputAudioCodec?: string;
  outputAudioChannels?: number;
  outputAudioSampleRate?: number;
}

export interface MediaSide {
  video?: VideoInfo;
  audio?: AudioInfo;
}

/** What is presented, and what of it is sent. */
export interface PublisherMediaInfo {
  source?: MediaSide;
  sending?: MediaSide;
}

export interface SendingOverride {
  bitDepth?: number;
  transfer?: TransferClass;
  silentAudio?: boolean;
}

const positive = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined;
const profileText = (text: string | undefined) => text?.slice(0, CODEC_LABEL_MAX) || undefined;

function withoutUnset<Part extends object>(part: Part | undefined): Part | undefined {
  const set = Object.entries(part ?? {}).filter(([, value]) => value !== undefined);
  return set.length > 0 ? (Object.fromEntries(set) as Part) : undefined;
}

export function compactMediaInfo({ video, audio }: MediaSide): MediaSide | undefined {
  return withoutUnset<MediaSide>({ video: withoutUnset(video), audio: withoutUnset(audio) });
}

export function hasMediaInfo(info: MediaSide | null | undefined): boolean {
  return info != null && compactMediaInfo(info) !== undefined;
}

function fewerChannels(sent: unknown, captured: unknown): number | undefined {
  const channels = positive(sent);
  return channels && Math.min(channels, positive(captured) ?? channels);
}

export function buildPublisherMediaInfo(
  fields: PublisherMediaFields,
  { bitDepth, transfer, silentAudio }: SendingOverride = {},
): PublisherMediaInfo | undefined {
  const sourceTransfer = transferClassOf(fields.sourceColorTransfer, fields.sourceHdr);
  const isSent = Boolean(fields.outputVideoCodec);
  return withoutUnset<PublisherMediaInfo>({
    source: compactMediaInfo({
      video: {
        width: positive(fields.sourceWidth),
        height: positive(fields.sourceHeight),
        fps: positive(fields.sourceFps),
        codec: videoCodecLabel(fields.sourceVideoCodec),
        profile: profileText(fields.sourceVideoProfile),
        bitDepth: positive(fields.sourceBitDepth),
        transfer: sourceTransfer,
        peakNits: sourceTransfer === "pq" ? positive(fields.sourceHdrPeakNits) : undefined,
      },
      audio: {
        codec: audioCodecLabel(fields.sourceAudioCodec),
        channels: positive(fields.sourceAudioChannels),
        sampleRate: positive(fields.sourceAudioSampleRate),
      },
    }),
    sending: compactMediaInfo({
      video: {
        width: positive(fields.outputWidth),
        height: positive(fields.outputHeight),
        fps: positive(fields.outputFps),
        codec: videoCodecLabel(fields.outputVideoCodec),
        profile: profileText(fields.outputVideoProfile),
        bitDepth: bitDepth ?? bitDepthFromCodecString(fields.outputVideoFmtp) ?? (isSent ? 8 : undefined),
        transfer: transfer ?? (isSent ? sourceTransfer : undefined),
      },
      audio: silentAudio
        ? { silent: true }
        : {
            codec: audioCodecLabel(fields.outputAudioCodec),
            channels: fewerChannels(fields.outputAudioChannels, fields.sourceAudioChannels),
            sampleRate: positive(fields.outputAudioSampleRate),
          },
    }),
  });
}

/** Frames that are drawn through a canvas leave it with 8 bits and without HDR. */
export function canvasSendingOverride(
  framePath: string,
  { sourceColorTransfer }: PublisherMediaFields,
): SendingOverride | undefined {
  if (framePath !== "canvas") return undefined;
  return { bitDepth: 8, ...(isHdrTransfer(transferClass(sourceColorTransfer)) && { transfer: "sdr" }) };
}

/** `flatten` turns the engine's status into the fields that describe it. */
export function mediaInfoFromNativeStatus(
  status: StreamingStatus | null | undefined,
  flatten: (status: StreamingStatus) => PublisherMediaFields,
): PublisherMediaInfo | undefined {
  const source = status?.source?.video;
  if (!status || !source?.type || source.type === "none") return undefined;
  const output = status.output;
  const sentAudio = output?.audio?.enabled ? output.audio : undefined;
  const isSilent = source.type === "file" && Boolean(source.codec) && !status.source?.audio?.codec;
  const flat = flatten(status);
  const info = buildPublisherMediaInfo(
    {
      ...flat,
      sourceBitDepth: bitDepthFromProfileText(source.profile) ?? flat.sourceBitDepth,
      ...(isSilent && {
        sourceAudioCodec: undefined,
        sourceAudioChannels: undefined,
        sourceAudioSampleRate: undefined,
      }),
      outputVideoProfile: output?.video?.profile || flat.outputVideoProfile,
      outputAudioChannels: sentAudio?.channels,
      outputAudioSampleRate: sentAudio?.sampleRate,
    },
    {
      silentAudio: isSilent,
      bitDepth: output?.video?.enabled ? (/10/.test(output.video.pixelFormat ?? "") ? 10 : 8) : undefined,
    },
  );
  const audio = info?.sending?.audio;
  if (audio && !audio.silent && positive(sentAudio?.bitrate)) {
    audio.bitrateKbps = Math.round((sentAudio?.bitrate ?? 0) / 1000);
  }
  return info;
}
