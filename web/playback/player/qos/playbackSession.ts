import { compactProps } from "../../../analytics/compactProps";
import { damPublishAnalyticsProps } from "../../../analytics/damPublishProps";
import { MixpanelEvent } from "../../../analytics/events";
import type { EventProperties } from "../../../analytics/scrubEventProperties";
import { mixpanelService } from "../../../analytics/service";
import { roundTo } from "../../../lib/numbers";
import { screenSupportsHdr } from "../../../media/info/receivedMedia";
import { bufferedAhead } from "../../sync/bufferedRanges";
import {
  type DriftStats,
  driftAnalyticsProps,
  emptyDriftStats,
  mergeDriftStats,
  takeDriftStats,
} from "../../sync/driftStats";
import type { DeliveryInfo, DrmSystem } from "./deliveryInfo";
import {
  createDeliveryQos,
  type DeliveryQos,
  qosDeltaProps,
  qosSummaryProps,
  snapshotQos,
} from "./deliveryQos";

export const SAMPLE_INTERVAL_MS = 30_000;
/** A buffered range that starts this little after the playhead still counts as holding it. */
const RANGE_START_TOLERANCE_SECONDS = 0.1;

/** What is played. */
export interface PlaybackContext {
  roomId: string;
  meetingId?: string;
  assetId?: string;
  damType?: string;
  playbackMode?: string;
}

/** What is played, and how. A session that resumes after the back-forward cache inherits all of it. */
export interface PlaybackDescription extends PlaybackContext {
  lowLatency: boolean;
  delivery?: DeliveryInfo["delivery"];
  drm: boolean;
  drmSystems: DrmSystem[];
  /** The element plays the source itself, without hls.js. */
  nativePlayer?: boolean;
  videoCodec?: string;
  audioCodec?: string;
  renditionHeights?: number[];
  audioChannels?: number;
  videoRange?: string;
  frameRate?: number;
  declaredBitrate?: number;
}

export type PlaybackEndReason = "bfcache";

/** One viewing of one file or screenshare: sampled while it plays, and summarised once. */
export interface PlaybackSession {
  description: PlaybackDescription;
  /** Wall-clock milliseconds. */
  startedAt: number;
  endedAt?: number;
  startReason?: "bfcache-restore";
  levelSwitches: number;
  stalls: number;
  maxHeightPlayed: number;
  qos: DeliveryQos;
  /** A copy of `qos` from the last sample. */
  sampleBase?: DeliveryQos;
  drift: DriftStats;
  /** The element's frame counters when it began to play for this session. */
  frameBaseline?: VideoPlaybackQuality;
  droppedFrames?: number;
  totalFrames?: number;
}

export function createPlaybackSession(description: PlaybackDescription, qos: DeliveryQos): PlaybackSession {
  return {
    description,
    startedAt: Date.now(),
    levelSwitches: 0,
    stalls: 0,
    maxHeightPlayed: 0,
    qos,
    drift: emptyDriftStats(),
  };
}

export function resumedPlaybackSession({ description }: PlaybackSession): PlaybackSession {
  return {
    ...createPlaybackSession({ ...description }, createDeliveryQos()),
    startReason: "bfcache-restore",
  };
}

export function takeFrameBaseline(session: PlaybackSession, video: HTMLVideoElement): void {
  session.frameBaseline ??= video.getVideoPlaybackQuality?.();
}

/** Adds what the element has counted for the session: its frames and its drift corrections. */
export function collectElementCounters(session: PlaybackSession, video: HTMLVideoElement): void {
  mergeDriftStats(session.drift, takeDriftStats(video));
  const baseline = session.frameBaseline;
  const quality = video.getVideoPlaybackQuality?.();
  session.frameBaseline = undefined;
  if (!baseline || !quality) return;
  const dropped = quality.droppedVideoFrames - baseline.droppedVideoFrames;
  const total = quality.totalVideoFrames - baseline.totalVideoFrames;
  const wasReset = dropped < 0 || total < 0;
  session.droppedFrames = (session.droppedFrames ?? 0) + (wasReset ? quality.droppedVideoFrames : dropped);
  session.totalFrames = (session.totalFrames ?? 0) + (wasReset ? quality.totalVideoFrames : total);
}

export function trackPlaybackSummary(
  session: PlaybackSession,
  unloading = false,
  endReason?: PlaybackEndReason,
): void {
  const { description, startedAt, endedAt = Date.now() } = session;
  const { damType, assetId } = description;
  const published = damType && assetId ? damPublishAnalyticsProps(description) : {};
  const props = {
    ...published,
    ...descriptionProps(description, published.delivery),
    drmSystems: description.drmSystems,
    renditions: description.renditionHeights?.join(","),
    maxHeightPlayed: session.maxHeightPlayed || undefined,
    videoRange: description.videoRange,
    screenHdr: screenSupportsHdr(),
    frameRate: description.frameRate,
    audioChannels: description.audioChannels,
    droppedFrames: session.droppedFrames,
    totalFrames: session.totalFrames,
    levelSwitches: session.levelSwitches,
    stalls: session.stalls,
    playedSeconds: Math.round((endedAt - startedAt) / 1000),
    startReason: session.startReason,
    endReason,
    ...qosSummaryProps(session.qos, endedAt),
    ...driftAnalyticsProps(session.drift),
  };
  mixpanelService.track(MixpanelEvent.MeetingRoomDAMPlaybackSummary, compactProps(props), { unloading });
}

export function trackPlaybackSample(
  session: PlaybackSession,
  video: HTMLVideoElement,
  extra?: EventProperties,
): void {
  const drift = takeDriftStats(video);
  mergeDriftStats(session.drift, drift);
  const props = {
    ...descriptionProps(session.description),
    height: video.videoHeight || undefined,
    bufferSec: roundTo(bufferedAhead(video, RANGE_START_TOLERANCE_SECONDS), 1),
    ...extra,
    ...qosDeltaProps(session.qos, session.sampleBase ?? createDeliveryQos()),
    ...driftAnalyticsProps(drift),
    duration: SAMPLE_INTERVAL_MS / 1000,
  };
  mixpanelService.track(MixpanelEvent.MeetingRoomDAMPlaybackSample, compactProps(props));
  session.sampleBase = snapshotQos(session.qos);
}

function descriptionProps(description: PlaybackDescription, publishedDelivery?: unknown): EventProperties {
  const { roomId, meetingId, assetId, lowLatency, drm, nativePlayer, videoCodec, audioCodec } = description;
  return {
    delivery: description.delivery ?? publishedDelivery ?? (lowLatency ? "ll-hls" : "hls"),
    roomId,
    meetingId,
    assetId,
    lowLatency,
    drm,
    drmSystem: description.drmSystems[0],
    nativePlayer,
    videoCodec,
    audioCodec,
  };
}
