import {
  type MovTrack,
  sampleBytesBetween,
  sampleCount,
  sampleSize,
  trackSeconds,
} from "../container/sampleTable";

export const SEGMENT_BYTE_TARGET = 20_000_000;
/** In seconds, preferred first. */
export const CHUNK_DURATION_CHOICES = [2, 1] as const;
/** Assumed ratio of source bytes to transcoded bytes. */
export const TRANSCODE_SIZE_RATIO = 12;
export const S3_CHUNK_SECONDS = 2;
/** The largest span between IDR frames that is still copied. */
export const S3_MAX_GOP_BYTES = 19_000_000;

const MIN_SEGMENTS = 5;
const SHORTEST_CHUNK_SEC = 0.5;
const [PREFERRED_SEC, FALLBACK_SEC] = CHUNK_DURATION_CHOICES;

/** Shortens `seconds` so that a short file still yields `minSegments` pieces. */
export function capChunkDuration(seconds: number, totalSec: number, minSegments = MIN_SEGMENTS): number {
  if (!(totalSec > 0)) return seconds;
  return Math.max(SHORTEST_CHUNK_SEC, Math.min(seconds, Math.floor((totalSec * 10) / minSegments) / 10));
}

/** The longest choice at which the busiest stretch, once transcoded, should still fit into a segment. */
export function chooseChunkDuration(
  track: MovTrack | null,
  mediaBytes: number,
  durationSec: number,
  minSegments = MIN_SEGMENTS,
): number {
  if (durationSec <= 0) return PREFERRED_SEC;
  const sourceRate = track ? peakWindowBytes(track, 1).peakBytes : mediaBytes / durationSec;
  const fits = (sourceRate / TRANSCODE_SIZE_RATIO) * PREFERRED_SEC <= SEGMENT_BYTE_TARGET;
  return capChunkDuration(fits ? PREFERRED_SEC : FALLBACK_SEC, durationSec, minSegments);
}

export function chooseHlsSegmentDuration(
  mediaBytes: number,
  durationSec: number,
  minSegments = MIN_SEGMENTS,
): number {
  if (durationSec <= 0 || mediaBytes <= 0) return PREFERRED_SEC;
  const seconds = Math.round((SEGMENT_BYTE_TARGET / (mediaBytes / durationSec)) * 100) / 100;
  return capChunkDuration(Math.min(PREFERRED_SEC, Math.max(0.1, seconds)), durationSec, minSegments);
}

/** The most bytes that any `windowSec` of the track hold. */
export function peakWindowBytes(track: MovTrack, windowSec: number) {
  const count = track.timescale > 0 ? track.stsz.length : 0;
  const seconds = trackSeconds(track);
  if (count === 0 || seconds <= 0) return { peakBytes: 0, fps: 0, sampleCount: count };
  const fps = count / seconds;
  const window = Math.max(1, Math.round(windowSec * fps));
  let peakBytes = 0;
  for (let index = 0, bytes = 0; index < count; index++) {
    bytes += sampleSize(track, index) - (index < window ? 0 : sampleSize(track, index - window));
    peakBytes = Math.max(peakBytes, bytes);
  }
  return { peakBytes, fps, sampleCount: count };
}

/** The most bytes from one of `keyframes` to the next, or to the end. */
export function maxGopBytes(track: MovTrack, keyframes: readonly number[]): number {
  return keyframes.reduce(
    (peak, sample, i) =>
      Math.max(peak, sampleBytesBetween(track, sample, keyframes[i + 1] ?? sampleCount(track))),
    0,
  );
}
