import { bitDepthFromCodecString } from "../../media/info/bitDepth";
import { audioCodecLabel, videoCodecLabel } from "../../media/info/codecLabels";
import { positiveIntOrUndefined, splitCodecsString } from "../../media/info/codecsString";
import { compactMediaInfo, type MediaSide } from "../../media/info/publisherMediaInfo";
import { isHdrTransfer, transferClassOf } from "../../media/info/transferClass";
import type { ReceivedMediaDescription } from "../../stores/meetingRoomState";
import type { ViewerNetworkStats } from "./viewerNetworkStats";

const COMMON_RATES = [24, 25, 30, 50, 60];
const SNAP_DISTANCE = 1.5;
/** A live stream's measured rate wanders; the label must not. */
const KEEP_DISTANCE = 3;

export type ReceivedMediaInfo = MediaSide;

export function snapFps(fps: number | undefined): number | undefined {
  if (!fps || !(fps > 0)) return undefined;
  return COMMON_RATES.find((rate) => Math.abs(rate - fps) <= SNAP_DISTANCE) ?? Math.round(fps);
}

function steadyFps(measured: number, previous: number | undefined): number | undefined {
  const isNear = previous !== undefined && measured > 0 && Math.abs(measured - previous) <= KEEP_DISTANCE;
  return isNear ? previous : snapFps(measured);
}

const positive = (value: number | undefined) => (value !== undefined && value > 0 ? value : undefined);

export function describeReceivedWebRTCMedia(
  stats: ViewerNetworkStats,
  sending: MediaSide | undefined,
  previousFps: number | undefined,
): ReceivedMediaInfo {
  const sent = sending?.video;
  const audioCodec = audioCodecLabel(stats.audioCodec);
  const hasSize = positive(stats.frameWidth) && positive(stats.frameHeight);
  return (
    compactMediaInfo({
      video: {
        ...(hasSize && { width: stats.frameWidth, height: stats.frameHeight }),
        fps: sent?.fps ?? steadyFps(stats.fps, previousFps),
        codec: videoCodecLabel(stats.videoCodec) ?? sent?.codec,
        bitDepth: bitDepthFromCodecString(stats.videoFmtp) ?? sent?.bitDepth,
        transfer: sent?.transfer,
      },
      audio:
        audioCodec && !sending?.audio?.silent
          ? {
              codec: audioCodec,
              channels: sending?.audio?.channels ?? positive(stats.audioChannels),
              sampleRate: positive(stats.audioSampleRate),
            }
          : undefined,
    }) ?? {}
  );
}

/** What the player of buffered files says of the level it plays. */
export interface HlsLevelFacts {
  width?: number;
  height?: number;
  videoCodec?: string;
  audioCodec?: string;
  videoRange?: string;
  frameRate?: number;
  audioChannels?: string | number;
}

export function describeReceivedHlsMedia(
  level: HlsLevelFacts,
  fallback: MediaSide | undefined,
): ReceivedMediaInfo {
  const codecs = splitCodecsString(level.videoCodec);
  const videoCodec = codecs.video ?? level.videoCodec;
  const audioCodec = level.audioCodec ?? codecs.audio;
  const { video, audio } = fallback ?? {};
  return (
    compactMediaInfo({
      video: {
        width: positive(level.width) ?? video?.width,
        height: positive(level.height) ?? video?.height,
        fps: positive(level.frameRate) ?? video?.fps,
        codec: videoCodecLabel(videoCodec) ?? video?.codec,
        bitDepth: bitDepthFromCodecString(videoCodec) ?? video?.bitDepth,
        transfer: transferClassOf(level.videoRange) ?? video?.transfer,
      },
      audio:
        audioCodec || audio
          ? {
              codec: audioCodecLabel(audioCodec) ?? audio?.codec,
              channels: positiveIntOrUndefined(level.audioChannels) ?? audio?.channels,
              sampleRate: audio?.sampleRate,
            }
          : undefined,
    }) ?? {}
  );
}

export function screenSupportsHdr(): boolean {
  try {
    return matchMedia("(dynamic-range: high)").matches;
  } catch {
    return false;
  }
}

export interface HdrConversion {
  /** The stage converts the picture itself. */
  ownConversionActive: boolean;
  /** This browser would show it in wrong colours otherwise. */
  ownConversionNeeded: boolean;
}

export function describeReceivedMedia(
  received: ReceivedMediaInfo,
  { ownConversionActive, ownConversionNeeded }: HdrConversion,
  screenHdr = screenSupportsHdr(),
): ReceivedMediaDescription {
  const converted = ownConversionActive ? "webgl" : ownConversionNeeded ? "unmapped" : undefined;
  const shown = converted ?? (screenHdr ? "none" : "compositor");
  return {
    received: { ...received } as ReceivedMediaDescription["received"],
    screenHdr,
    toneMap: isHdrTransfer(received.video?.transfer) ? shown : "none",
  };
}
