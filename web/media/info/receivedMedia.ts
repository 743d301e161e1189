import type { ReceivedMediaDescription } from "../../stores/meetingRoomState";
import { bitDepthFromCodecString } from "./bitDepth";
import { audioCodecLabel, videoCodecLabel } from "./codecLabels";
import { positiveIntOrUndefined, splitCodecsString } from "./codecsString";
import { compactMediaInfo, type MediaSide } from "./publisherMediaInfo";
import { isHdrTransfer, transferClassOf } from "./transferClass";

const COMMON_RATES = [24, 25, 30, 50, 60];
const SNAP_DISTANCE = 1.5;

export type ReceivedMediaInfo = MediaSide;

export function snapFps(fps: number | undefined): number | undefined {
  if (!fps || !(fps > 0)) return undefined;
  return COMMON_RATES.find((rate) => Math.abs(rate - fps) <= SNAP_DISTANCE) ?? Math.round(fps);
}

export const positive = (value: number | undefined) => (value !== undefined && value > 0 ? value : undefined);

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
        primaries: video?.primaries,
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
  /** The stage converts the video itself. */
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
