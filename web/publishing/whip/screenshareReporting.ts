import { compactProps } from "../../analytics/compactProps";
import {
  selectedCandidatePair,
  selectedPairAnalyticsProps,
} from "../../analytics/connection-telemetry/candidatePairs";
import { iceServerAnalyticsProps } from "../../analytics/connection-telemetry/iceServers";
import { drmEffectiveFromSeat, forensicFlagFromSeat } from "../../analytics/damPublishProps";
import { MixpanelEvent } from "../../analytics/events";
import {
  isCurrentLivePublish,
  type LivePublish,
  mergeIntoLivePublish,
  startLivePublish,
} from "../../analytics/mediaAnalytics";
import { sampleStatsAfterDelays, senderCodecProps } from "../../analytics/outboundStats";
import { startPublisherStatsSampler } from "../../analytics/publisherStats";
import { mixpanelService } from "../../analytics/service";
import { SCREENSHARE_PIPELINE } from "../../analytics/sourceVocabulary";
import type { PublisherSeat } from "../../api/meetingApi";
import type { SecurityFlags } from "../../policy/deliveryOptions";
import { getScreenshareBitrateOverride } from "../../streaming/screenshareBitrate";
import { screenshareMaxBitrate, type WhipConnection } from "./whipConnection";

export interface ReportedScreenshare {
  roomId: string;
  streamId: string;
  seat: PublisherSeat;
  flags: SecurityFlags;
  capture: MediaStream;
  iceServers: RTCIceServer[];
  connection: WhipConnection;
  timeToLiveMs: number;
  /** Ends the reports. */
  signal: AbortSignal;
}

async function logRoute(peer: RTCPeerConnection): Promise<void> {
  const pair = selectedCandidatePair(await peer.getStats());
  if (pair) console.info("[WhipScreenshare] Connected via", pair.remote, "from", pair.local);
}

/** Reports a share that has gone live to analytics. */
export function startScreenshareReporting(share: ReportedScreenshare): void {
  const { roomId, streamId, seat, flags, capture, connection, signal } = share;
  const { peer, sender, gathering } = connection;
  logRoute(peer).catch(() => {});

  const { width, height, frameRate, displaySurface } = capture.getVideoTracks()[0]?.getSettings() ?? {};
  const fps = frameRate && Math.round(frameRate);
  const record: LivePublish = {
    ...compactProps({
      ...SCREENSHARE_PIPELINE,
      delivery: "ll-hls",
      assetId: streamId,
      streamId,
      drm: drmEffectiveFromSeat(seat) === true,
      drmRequested: flags.drmEnabled,
      mediaFlowing: connection.mediaFlowing,
      displaySurface,
      hasAudio: capture.getAudioTracks().length > 0,
      sourceWidth: width,
      sourceHeight: height,
      sourceFps: fps,
      outputWidth: width,
      outputHeight: height,
      outputFps: fps,
      timeToLiveMs: share.timeToLiveMs,
      ...iceServerAnalyticsProps(share.iceServers),
      iceGatherWaitMs: gathering.waitMs,
      iceGatherEnd: gathering.end,
      iceOfferHasRelay: connection.offersRelay,
      ...senderCodecProps(peer),
    }),
    forensicWatermarkEnabled: forensicFlagFromSeat(seat, false),
    roomId,
  };
  startLivePublish("screenshare", record);
  const isCurrent = () => isCurrentLivePublish("screenshare", record);
  const merge = (props: Record<string, unknown>) => void mergeIntoLivePublish("screenshare", record, props);
  sampleStatsAfterDelays(peer, isCurrent, merge);
  peer.getStats().then(
    (report) => merge(selectedPairAnalyticsProps(report)),
    () => {},
  );

  let reported = 0;
  const stopSampler = startPublisherStatsSampler(peer, (sample) => {
    mixpanelService.track(MixpanelEvent.MeetingRoomPublisherWebRTCStats, {
      ...sample,
      roomId,
      source: "screenshare",
      pipeline: SCREENSHARE_PIPELINE.pipeline,
      keyframesRequested: sender.requested - reported,
      bitrateCapKbps: Math.round(screenshareMaxBitrate() / 1000),
      bitrateCapFromSlider: getScreenshareBitrateOverride().buffered !== null,
    });
    reported = sender.requested;
  });
  signal.addEventListener("abort", stopSampler);
}
