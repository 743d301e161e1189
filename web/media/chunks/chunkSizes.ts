import {
  type MovTrack,
  sampleBytesBetween,
  sampleCount,
  sampleSize,
  trackSeconds,
} from "../container/sampleTable";

export const SEGMENT_BYTE_TARGET = 20_000_000;
/** Assumed ratio of source bytes to transcoded bytes. */
export const TRANSCODE_SIZE_RATIO = 12;
export const S3_CHUNK_SECONDS = 2;
/** The largest span between IDR frames that is still copied. */
export const S3_MAX_GOP_BYTES = 19_000_000;

const MIN_SEGMENTS = 5;
const SHORTEST_CHUNK_SEC = 0.5;
const PREFERRED_SEC = 2;
const FALLBACK_SEC = 1;

/** Shortens `seconds` so that a short file still yields `minSegments` pieces. */
export function capChunkDuration(seconds: number, totalSec: number, minSegments = MIN_SEGMENTS): number {
  if (!(totalSec > 0)) return seconds;
  return Math.max(SHORTEST_CHUNK_SEC, Math.min(seconds, Math.floor((totalSec * 10) / minSegments) / 10));
}

/** The longer one if the busiest stretch, once transcoded, should still fit into a segment. */
export function chooseChunkDuration(track: MovTrack): number {
  const fits = (peakSecondBytes(track) / TRANSCODE_SIZE_RATIO) * PREFERRED_SEC <= SEGMENT_BYTE_TARGET;
  return capChunkDuration(fits ? PREFERRED_SEC : FALLBACK_SEC, trackSeconds(track));
}

/** The most bytes that any second of the track holds. */
export function peakSecondBytes(track: MovTrack): number {
  const count = track.timescale > 0 ? track.stsz.length : 0;
  const seconds = trackSeconds(track);
  if (count === 0 || seconds <= 0) return 0;
  const window = Math.max(1, Math.round(count / seconds));
  let peakBytes = 0;
  for (let index = 0, bytes = 0; index < count; index++) {
    bytes += sampleSize(track, index) - (index < window ? 0 : sampleSize(track, index - window));
    peakBytes = Math.max(peakBytes, bytes);
  }
  return peakBytes;
}

/** The most bytes from one of `keyframes` to the next, or to the end. */
export function maxGopBytes(track: MovTrack, keyframes: readonly number[]): number {
  return keyframes.reduce(
    (peak, sample, i) =>
      Math.max(peak, sampleBytesBetween(track, sample, keyframes[i + 1] ?? sampleCount(track))),
    0,
  );
}
