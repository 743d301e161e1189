import Hls, { type HlsConfig, type LoadPolicy, type RetryConfig } from "hls.js";
import workerPath from "hls.js/dist/hls.worker.js?url";
import { LIVE_EDGE_TUNING } from "./liveEdge";
import { HlsLoader } from "./loader/hlsLoader";

/** Also repeats a request after these statuses, which hls.js takes for final. */
const retryOnStatus =
  (...statuses: number[]): RetryConfig["shouldRetry"] =>
  (config, retryCount, _isTimeout, response, libraryWouldRetry) =>
    response?.code !== undefined && statuses.includes(response.code)
      ? retryCount < (config?.maxNumRetry ?? 0)
      : libraryWouldRetry;

/** The forensic manifest is made on demand: it can take long, and answers 403 or 404 until it exists. */
const FORENSIC_MANIFEST_LOAD_POLICY: LoadPolicy = {
  default: {
    maxTimeToFirstByteMs: Number.POSITIVE_INFINITY,
    maxLoadTimeMs: 20_000,
    timeoutRetry: { maxNumRetry: 2, retryDelayMs: 0, maxRetryDelayMs: 0 },
    errorRetry: {
      maxNumRetry: 6,
      retryDelayMs: 1000,
      maxRetryDelayMs: 4000,
      backoff: "exponential",
      shouldRetry: retryOnStatus(403, 404),
    },
  },
};

/**
 * In a playlist that still grows, hls.js marks a segment that it won't retry as a gap and skips it. After a refusal or
 * a network error (0) that would be the rest of the video.
 */
const SEGMENT_LOAD_POLICY: LoadPolicy = {
  default: {
    ...Hls.DefaultConfig.fragLoadPolicy.default,
    errorRetry: {
      // As by default.
      maxNumRetry: 6,
      retryDelayMs: 1000,
      maxRetryDelayMs: 8000,
      shouldRetry: retryOnStatus(0, 401, 403),
    },
  },
};

const manifestLoadPolicy = (forensic: boolean): LoadPolicy =>
  forensic ? FORENSIC_MANIFEST_LOAD_POLICY : Hls.DefaultConfig.manifestLoadPolicy;

/** For another source on the same instance. */
export function applyManifestLoadPolicy(hls: Hls, forensic: boolean): void {
  hls.config.manifestLoadPolicy = manifestLoadPolicy(forensic);
}

/**
 * `ErrorLadder` repeats license requests, with pauses and a new player. Before that one more try, which may reach
 * another node; by default hls.js would send eight at once.
 */
export const LICENSE_LOAD_POLICY: LoadPolicy = {
  default: {
    ...Hls.DefaultConfig.keyLoadPolicy.default,
    errorRetry: { maxNumRetry: 1, retryDelayMs: 0, maxRetryDelayMs: 0 },
  },
};

const COMMON: Partial<HlsConfig> = {
  enableWorker: true,
  // The ES module build has no worker of its own, and would demux on the main thread.
  workerPath,
  preferManagedMediaSource: false,
  loader: HlsLoader,
  autoStartLoad: true,
};

export function lowLatencyConfig(forensic: boolean): Partial<HlsConfig> {
  return {
    ...COMMON,
    lowLatencyMode: true,
    liveSyncDuration: LIVE_EDGE_TUNING.baseTargetLatencySec,
    liveMaxLatencyDuration: 12,
    maxLiveSyncPlaybackRate: 1.3,
    backBufferLength: 0,
    manifestLoadPolicy: manifestLoadPolicy(forensic),
  };
}

export function bufferedConfig({
  backBufferLength,
  startPosition,
}: Pick<HlsConfig, "backBufferLength" | "startPosition">): Partial<HlsConfig> {
  return {
    ...COMMON,
    lowLatencyMode: false,
    backBufferLength,
    maxBufferLength: 10,
    maxMaxBufferLength: 20,
    startPosition,
    fragLoadPolicy: SEGMENT_LOAD_POLICY,
    // In a playlist that still grows, hls.js forgets `startPosition` when the first segment fails. It would go on near
    // the end, which is missing yet.
    liveSyncDurationCount: 9999,
  };
}
