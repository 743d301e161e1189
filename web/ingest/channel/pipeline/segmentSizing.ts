import { capChunkDuration, SEGMENT_BYTE_TARGET } from "../../../media/chunks/chunkSizes";
import { UnsupportedCodecError } from "../../../media/chunks/ingestVerdict";

export const WHOLE_FILE_MAX_BYTES = 1024 ** 3;
export const DEFAULT_ENDPOINT_SECONDS = 6;
/** The largest segment that is pushed; the channel's own limit is 20 MB. */
export const SEGMENT_BYTE_CAP = 18_000_000;
/** The most video bytes of a chunk that is copied; the rest of the cap is for audio and packet headers. */
export const CHUNK_REMUX_BYTE_BUDGET = 16 * 1024 ** 2;
export const GOP_CEILING_SECONDS = 15;
/** The egress serves nothing before it has this many. */
export const MIN_EGRESS_SEGMENTS = 5;
export const PREFERRED_SEGMENT_SECONDS = 2;
export const DURATION_TOLERANCE_SECONDS = 0.15;

const SHORTEST_SEGMENT_SECONDS = 0.5;
const MAX_ENDPOINT_SECONDS = 30;
/** Leaves room for stretches far above the average bitrate. */
const AVERAGE_SEGMENT_BYTES = SEGMENT_BYTE_TARGET * 0.45;
/** The longest that the last frame is held. */
const MAX_PAD_SECONDS = 2;

export const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
export const roundTo = (value: number, decimals: number) => Number(value.toFixed(decimals));
export const mebibytes = (bytes: number) => (bytes / 1024 ** 2).toFixed(1);

/** A duration of 0 was not measured, and passes. */
export function assertLongEnough(duration: number, endpointSeconds: number): void {
  const minimum = Math.max(endpointSeconds, SHORTEST_SEGMENT_SECONDS * MIN_EGRESS_SEGMENTS);
  if (duration <= 0 || duration >= minimum) return;
  throw new UnsupportedCodecError(
    `This video is ${duration.toFixed(1)}s long. It needs at least ${minimum.toFixed(1)}s to produce a playable stream — please upload a longer clip.`,
    "too-short",
  );
}

export function assertSegmentSize(bytes: number, index: number): void {
  if (bytes <= SEGMENT_BYTE_CAP) return;
  throw new Error(
    `Segment ${index} is ${mebibytes(bytes)} MB, over MediaPackage's 20 MB ingest limit. Please re-export at a lower bitrate or use a shorter clip.`,
  );
}

/** Shortens the segments of a short file, so that the egress gets enough of them. */
export const clampSegmentSeconds = (duration: number, wanted: number) =>
  capChunkDuration(wanted, duration, MIN_EGRESS_SEGMENTS);

export const estimatedSegmentCount = (duration: number, gopSeconds: number) =>
  duration > 0 ? Math.ceil(duration / Math.max(gopSeconds, PREFERRED_SEGMENT_SECONDS)) : 0;

/** The segment length for a stream copy of a whole file, from its average bitrate. */
export function copySegmentSeconds(duration: number, sizeBytes: number): number {
  const fitting = duration > 0 && sizeBytes > 0 ? AVERAGE_SEGMENT_BYTES / (sizeBytes / duration) : Infinity;
  return clampSegmentSeconds(duration, Math.min(PREFERRED_SEGMENT_SECONDS, Math.max(1, Math.floor(fitting))));
}

/** The whole seconds at which the endpoint cuts without joining two pushed segments. */
export function endpointSecondsFor(durations: readonly number[]): number {
  const all = durations.filter((seconds) => Number.isFinite(seconds) && seconds > 0);
  if (all.length === 0) return 1;
  const body = all.length > 1 ? all.slice(0, -1) : all;
  const isEven = Math.max(...body) - Math.min(...body) <= DURATION_TOLERANCE_SECONDS;
  const candidate = isEven ? Math.max(...all) : Math.min(...body);
  const nearest = Math.round(candidate);
  const seconds = nearest - candidate > DURATION_TOLERANCE_SECONDS ? Math.floor(candidate) : nearest;
  return Math.min(MAX_ENDPOINT_SECONDS, Math.max(1, seconds));
}

/** For claiming a protected channel at the right size: resizing one makes it arm again. Returns 1 or 2. */
export const predictEndpointSegmentSeconds = (duration: number, sizeBytes: number) =>
  endpointSecondsFor([copySegmentSeconds(duration, sizeBytes)]);

/** The boundary to pad to; 0 when none is needed or the frame would be held too long. */
export function tailPadTarget(endpointSeconds: number, duration: number): number {
  if (endpointSeconds <= MAX_PAD_SECONDS) return endpointSeconds;
  const remainder = duration > 0 ? duration % endpointSeconds : 0;
  return remainder >= 1 / 60 && endpointSeconds - remainder <= MAX_PAD_SECONDS ? endpointSeconds : 0;
}

export function padToBoundary(duration: number, boundary: number): number {
  if (!(duration > 0 && boundary > 0)) return 0;
  const remainder = duration % boundary;
  return remainder < 0.1 ? 0 : roundTo(boundary - remainder, 3);
}

export function tailPadSeconds(lastSeconds: number, target: number): number {
  const shortfall = target - lastSeconds;
  return lastSeconds > 0 && shortfall > DURATION_TOLERANCE_SECONDS ? roundTo(shortfall, 3) : 0;
}

/** Keeps a re-encoded segment in the profile of its copied neighbours. */
export function h264ProfileArgs(profileIdc: number | undefined): string[] {
  if (profileIdc === undefined) return [];
  return ["-profile:v", { 66: "baseline", 77: "main" }[profileIdc] ?? "high"];
}
