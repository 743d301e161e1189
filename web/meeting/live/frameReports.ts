import { hostOfUrl } from "../../analytics/connection-telemetry/addresses";
import { sendWebrtcTelemetryReport } from "../../analytics/connection-telemetry/reports";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { counter, positiveNumber, type StatsEntry } from "../../analytics/statsReport";
import { janusRegionFromUrl } from "../../webrtc/janusRegion";
import type { BlackFrame, DecodeFreeze } from "./mediaProbe";

const FREEZE_COUNTERS = [
  "framesDecoded",
  "framesReceived",
  "framesDropped",
  "keyFramesDecoded",
  "packetsLost",
  "packetsReceived",
  "nackCount",
  "pliCount",
  "firCount",
  "freezeCount",
  "totalFreezesDuration",
  "frameWidth",
  "frameHeight",
] as const;

const pick = (entry: StatsEntry | undefined, names: readonly string[]): EventProperties =>
  Object.fromEntries(
    names.filter((name) => entry?.[name] !== undefined).map((name) => [name, entry?.[name]]),
  );

export function decodeFreezeProps({ decodeStalledForMs, video }: DecodeFreeze): EventProperties {
  const frames = positiveNumber(video.framesDecoded);
  const avgQp = typeof video.qpSum === "number" && frames ? video.qpSum / frames : undefined;
  return { decodeStalledForMs, ...pick(video, FREEZE_COUNTERS), ...(avgQp !== undefined && { avgQp }) };
}

export interface WatchedFeed {
  attemptId: string | undefined;
  roomId: string;
  publisherId: string | undefined;
  serverUrl: string;
}

export function reportViewerBlack(
  { report, pair = null, video }: BlackFrame,
  { attemptId = crypto.randomUUID(), roomId, publisherId, serverUrl }: WatchedFeed,
): void {
  const { reason, durationMs, ...network } = report;
  const janusRegion = janusRegionFromUrl(serverUrl);
  const jitter = video?.jitter;
  sendWebrtcTelemetryReport("viewer_black", {
    attemptId,
    roomId,
    publisherId,
    serverHost: hostOfUrl(serverUrl),
    reason,
    durationMs,
    pair,
    bytesReceived: counter(video?.bytesReceived),
    framesDecoded: counter(video?.framesDecoded),
    ...network,
    ...(pair?.rttMs !== undefined && { rttMs: pair.rttMs }),
    ...(typeof jitter === "number" && { jitterMs: Math.round(jitter * 1000) }),
    ...pick(video, ["framesDropped"]),
    ...(janusRegion && { janusRegion }),
  });
}
