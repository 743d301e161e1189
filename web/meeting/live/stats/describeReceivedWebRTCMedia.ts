import { bitDepthFromCodecString } from "../../../media/info/bitDepth";
import { audioCodecLabel, videoCodecLabel } from "../../../media/info/codecLabels";
import { compactMediaInfo, type MediaSide } from "../../../media/info/publisherMediaInfo";
import { positive, type ReceivedMediaInfo, snapFps } from "../../../media/info/receivedMedia";
import type { ViewerNetworkStats } from "./viewerNetworkStats";

/** A live stream's measured rate wanders; the label must not. */
const KEEP_DISTANCE = 3;

function steadyFps(measured: number, previous: number | undefined): number | undefined {
  const isNear = previous !== undefined && measured > 0 && Math.abs(measured - previous) <= KEEP_DISTANCE;
  return isNear ? previous : snapFps(measured);
}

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
        primaries: sent?.primaries,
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
