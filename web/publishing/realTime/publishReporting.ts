import { compactProps } from "../../analytics/compactProps";
import { MixpanelEvent } from "../../analytics/events";
import { fileExtensionOf } from "../../analytics/fileExtension";
import {
  isCurrentLivePublish,
  type LivePublish,
  mergeIntoLivePublish,
  startLivePublish,
} from "../../analytics/mediaAnalytics";
import { sampleStatsAfterDelays, senderCodecProps } from "../../analytics/outboundStats";
import { type PublisherStatsSample, startPublisherStatsSampler } from "../../analytics/publisherStats";
import { mixpanelService } from "../../analytics/service";
import {
  buildPublisherMediaInfo,
  canvasSendingOverride,
  type PublisherMediaFields,
} from "../../media/info/publisherMediaInfo";
import {
  resetPublisherSourceUpdate,
  sendPublisherSourceUpdate,
} from "../../media/info/publisherSourceUpdate";
import { stabiliseSentFps } from "../../media/info/stabiliseSentFps";
import { getSocket } from "../../realtime/socket";
import { type QualityLimitation, qualityLimitationAtom } from "../../stores/qualityLimitation";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import type { AacHeaderInfo } from "../filePlayer/aacChannelLayout";
import type { WebFilePlayer } from "../filePlayer/webFilePlayer";

/** A paused film is sent at this rate, and may have been paused for a part of the sample. */
const PAUSED_FPS = 30;
const LEAST_SENT_SHARE = 0.9;

export interface ReportedPublish {
  roomId: string;
  forensicWatermarkEnabled: boolean;
  stream: MediaStream;
  connection: RTCPeerConnection;
  /** Null for a screen. */
  player: WebFilePlayer | null;
  /** Ends the reports. */
  signal: AbortSignal;
}

export const webSourceKind = (isFile: boolean) => (isFile ? "web-file" : "web-screen");

function webPublishProps({ stream, connection, player }: ReportedPublish) {
  const { width, height, frameRate, displaySurface } = stream.getVideoTracks()[0]?.getSettings() ?? {};
  const fps = frameRate && Math.round(frameRate);
  return compactProps({
    pipeline: "webrtc",
    delivery: "webrtc",
    sourceKind: webSourceKind(player !== null),
    drm: false,
    ...(player
      ? { sourceContainer: fileExtensionOf(player.file.name), fileSizeBytes: player.file.size }
      : { displaySurface, sourceFps: fps }),
    hasAudio: stream.getAudioTracks().length > 0,
    sourceWidth: width,
    sourceHeight: height,
    outputWidth: width,
    outputHeight: height,
    outputFps: fps,
    ...senderCodecProps(connection),
  });
}

/** Reports a live publish to analytics and describes its media to the viewers. */
export function startPublishReporting(publish: ReportedPublish): void {
  const { roomId, forensicWatermarkEnabled, connection, player, signal } = publish;
  const props = webPublishProps(publish);
  const record: LivePublish = { ...props, roomId, forensicWatermarkEnabled };
  let statsFields: PublisherMediaFields = {};
  let outputFps: number | undefined;

  function describeMedia(): void {
    const fields = { ...props, ...player?.sourceMedia, ...statsFields, ...(outputFps && { outputFps }) };
    const mediaInfo = buildPublisherMediaInfo(fields, {
      ...(player && canvasSendingOverride(player.describeSource().engine, fields)),
      silentAudio: player?.sourceHasAudio === false,
    });
    sendPublisherSourceUpdate(getSocket(), mediaInfo);
  }

  startLivePublish("webrtc", record);
  resetPublisherSourceUpdate();
  describeMedia();
  sampleStatsAfterDelays(
    connection,
    () => isCurrentLivePublish("webrtc", record),
    (sample) => {
      mergeIntoLivePublish("webrtc", record, sample);
      // An early sample's frame rate is still ramping up.
      const { outputFps: _early, ...settled } = sample;
      statsFields = { ...statsFields, ...settled };
      describeMedia();
    },
  );
  const stopSampler = startPublisherStatsSampler(connection, (sample) => {
    mixpanelService.track(MixpanelEvent.MeetingRoomPublisherWebRTCStats, {
      ...sample,
      roomId,
      source: player ? "file" : "screen",
      ...player?.describeSource(),
    });
    sharedStore.set(qualityLimitationAtom, qualityLimitationOf(sample, player?.sourceMedia?.sourceFps));
    outputFps = stabiliseSentFps(outputFps, sample.sentFps ?? sample.fps ?? 0);
    describeMedia();
  });
  signal.addEventListener("abort", () => {
    stopSampler();
    sharedStore.set(qualityLimitationAtom, null);
  });
}

/** The browser may name no reason, as it is told to reduce neither size nor frame rate. Then frames of a film are missing. */
export function qualityLimitationOf(
  { qualityLimitationReason: reason, sentFps, actualBitrate = 0, targetBitrate = 0 }: PublisherStatsSample,
  filmFps = 0,
): QualityLimitation | null {
  if (reason === "cpu" || reason === "bandwidth") return reason;
  const expectedFps = Math.min(filmFps, PAUSED_FPS);
  if (sentFps === undefined || sentFps >= LEAST_SENT_SHARE * expectedFps) return null;
  return actualBitrate >= LEAST_SENT_SHARE * targetBitrate ? "bandwidth" : "cpu";
}

const warnedFiles = new Set<string>();

/** Once per file and page. */
export function warnOfSilentAudio(file: File, info: AacHeaderInfo): void {
  const key = [file.name, file.size, file.lastModified].join("|");
  if (warnedFiles.has(key)) return;
  warnedFiles.add(key);
  toast.warning(
    "Viewers can't hear this file",
    "This file's audio can't be played in this browser. Present it from Chrome or the desktop app.",
    { group: "silent-file", autoClose: false },
  );
  const version = /Version\/([\d.]+).*Safari\//.exec(navigator.userAgent)?.[1];
  const { codec, channels, channelConfig, pceLayout, patched, reason } = info;
  mixpanelService.track(MixpanelEvent.MeetingRoomPresenterAudioSilent, {
    browser: version ? `Safari ${version}` : "WebKit",
    sourceAudioCodec: codec,
    channels,
    channelConfig,
    pceLayout,
    patched,
    reason,
  });
}
