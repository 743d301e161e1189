import Hls, { type ErrorData } from "hls.js";
import { reportedPath } from "../../platform/redactUrl";
import { NEW_NODE_MS } from "../../stores/serviceDelays";
import { ReadyState } from "../sync/bufferedRanges";
import { LICENSE_FAILED_TEXT, LICENSE_REFUSED_TEXT } from "./drm/license";

export const PLAYBACK_ERROR_TEXT = "Playback error.";
export const UNSUPPORTED_FORMAT_TEXT = "This video format isn't supported by your browser.";
export const UNSUPPORTED_DEVICE_TEXT =
  "This device can't play protected content. Try another browser or device.";
/** The television lacks HDCP, or an adapter before it does. */
export const UNPROTECTED_SCREEN_TEXT = "The connected screen doesn't support copy protection.";

/** What is known of an error's cause, and what a viewer can do besides "Retry". */
export const errorAdvice = (error: string, cause?: string): string =>
  [cause, adviceOn(cause ?? error)].filter(Boolean).join(" ");

function adviceOn(text: string): string | undefined {
  if (text === UNSUPPORTED_DEVICE_TEXT) return undefined;
  if (text === UNPROTECTED_SCREEN_TEXT) return "Unplug it or use another cable, then press Retry.";
  return text === LICENSE_REFUSED_TEXT || text === UNSUPPORTED_FORMAT_TEXT
    ? "Try another browser or device."
    : "If it doesn't go on, reload this page.";
}

const NETWORK_RETRY_MS = 3000;
const LOW_LATENCY_NETWORK_RETRY_MS = 500;
/** Network errors that persist for longer are shown; a pause this long between two starts over. */
const NETWORK_ERROR_WINDOW_MS = 15_000;
/** The network comes back without a sign, so a player that shows its error goes on trying. */
const SHOWN_ERROR_RETRY_MS = 10_000;
const END_OF_STREAM_PROBE_MS = 4000;
/** A media error within this time of the previous one climbs to the next rung. */
const MEDIA_ERROR_SERIES_MS = 3000;
const RECREATE_COOLDOWN_MS = 15_000;
/** Longer than a license request and its repeat take to time out. */
const LICENSE_SERIES_MS = 90_000;
const ERROR_TRACKING_COOLDOWN_MS = 30_000;

const { ErrorDetails, ErrorTypes } = Hls;
const PLAYLIST_FAILURES: readonly ErrorData["details"][] = [
  ErrorDetails.LEVEL_LOAD_ERROR,
  ErrorDetails.LEVEL_LOAD_TIMEOUT,
  ErrorDetails.AUDIO_TRACK_LOAD_ERROR,
  ErrorDetails.AUDIO_TRACK_LOAD_TIMEOUT,
];
const NEVER = Number.NEGATIVE_INFINITY;

export type PlaybackErrorType = "drm" | "codec" | "network" | "load";

const ERROR_TYPES: Partial<Record<ErrorData["type"], PlaybackErrorType>> = {
  [ErrorTypes.KEY_SYSTEM_ERROR]: "drm",
  [ErrorTypes.MEDIA_ERROR]: "codec",
  [ErrorTypes.NETWORK_ERROR]: "network",
};

export interface ErrorLadderDeps {
  onFatalError(message: string, cause?: string): void;
  onDrmKeySystemFailed(detail: string): void;
  /** A screenshare has ended. */
  onSourceGone(): void;
  onRequestCookieReissue(url: string | undefined): void;
  /** Asks the player to destroy the instance and start over. */
  onRequestRecreate(): void;
  getCurrentManifestUrl(): string | undefined;
  trackError(detail: string, type: PlaybackErrorType): void;
  snapshotMediaState(): object;
  teardownInstance(): void;
}

export interface FailingPlayer {
  hls: Hls;
  video: HTMLMediaElement;
  isLowLatency: boolean;
  forensic: boolean;
}

/** Handles hls.js errors with escalating recoveries. It outlives the instances, as some of its limits do. */
export class ErrorLadder {
  private recoveryTimeout: ReturnType<typeof setTimeout> | undefined;
  private endOfStreamProbed = false;
  private mediaErrorRecoveryStep = 0;
  private lastMediaErrorAt = NEVER;
  private lastResetRecreateAt = NEVER;
  private readonly licenseSeries = new Map<
    ErrorData["details"],
    { url: string | undefined; startedAt: number; lastRetryAt: number }
  >();
  /** While network errors follow each other; undefined otherwise. */
  private networkErrorWindowStartedAt: number | undefined;
  private networkErrorWindowUrl: string | undefined;
  private lastNetworkErrorAt = NEVER;
  private lastTrackedErrorDetail: string | undefined;
  private lastTrackedErrorAt = NEVER;

  constructor(private readonly deps: ErrorLadderDeps) {}

  clearRecoveryTimeout(): void {
    clearTimeout(this.recoveryTimeout);
  }

  clearErrorState(): void {
    this.networkErrorWindowStartedAt = undefined;
    this.noteNewInstance();
  }

  /** The network window stays open for the same manifest, or re-creating the player would retry forever. */
  noteNewInstance(): void {
    this.endOfStreamProbed = false;
    this.mediaErrorRecoveryStep = 0;
    this.lastMediaErrorAt = NEVER;
    if (this.networkErrorWindowUrl !== this.deps.getCurrentManifestUrl())
      this.networkErrorWindowStartedAt = undefined;
  }

  noteFragmentLoaded(): void {
    this.networkErrorWindowStartedAt = undefined;
    this.endOfStreamProbed = false;
  }

  handle(player: FailingPlayer, error: ErrorData): void {
    const { deps } = this;
    const { type, details, fatal } = error;
    if (details === ErrorDetails.BUFFER_APPEND_ERROR) {
      const state = JSON.stringify(deps.snapshotMediaState());
      console.warn(`[DAMVideoPlayer] append error (fatal=${fatal})`, state, error.error?.message);
    }
    if (!fatal) return;
    // One garbled playlist is not worth a report, but hls.js stops loading when it has no other level to try.
    if (details === ErrorDetails.LEVEL_PARSING_ERROR) {
      this.recoverFromNetworkError(player, error, { reloadSource: false });
      return;
    }

    const code = error.response?.code;
    const isNetwork = type === ErrorTypes.NETWORK_ERROR;
    const hasData = player.video.readyState > ReadyState.NOTHING;
    if (player.isLowLatency && isNetwork && hasData && (code === 404 || code === 500)) {
      console.info(`[DAMVideoPlayer] Screenshare ended (${code} on ${details}) — stopping playback`);
      this.probeEndOfStream(player.hls);
      return;
    }
    // `HlsLoader` never does so for a forensic playlist or a license. For all else this is the second renewal.
    if (code === 401 || code === 403) deps.onRequestCookieReissue(error.url ?? deps.getCurrentManifestUrl());
    const report = JSON.stringify(describeError(error, deps.snapshotMediaState()), null, 2);
    // The manifest is made on demand, which may take longer than any outage that is waited out.
    const isAwaited = player.forensic && isNetwork && !hasData && (code === 403 || code === 404);
    if (isAwaited) {
      console.warn("[DAMVideoPlayer] forensic manifest not ready yet, retrying:", report);
    } else {
      console.error("[DAMVideoPlayer] Fatal HLS error:", report);
    }
    this.trackOnce(error);

    if (isNetwork)
      this.recoverFromNetworkError(player, error, { reloadSource: !wasAborted(error), isAwaited });
    else if (type === ErrorTypes.MEDIA_ERROR) this.recoverFromMediaError(player.hls, error);
    else if (!this.retryLicense(error)) this.giveUp(error);
  }

  private trackOnce({ type, details }: ErrorData): void {
    const at = performance.now();
    const isRepeated = this.lastTrackedErrorDetail === details;
    if (isRepeated && at - this.lastTrackedErrorAt <= ERROR_TRACKING_COOLDOWN_MS) return;
    this.lastTrackedErrorDetail = details;
    this.lastTrackedErrorAt = at;
    this.deps.trackError(details, ERROR_TYPES[type] ?? "load");
  }

  /** The share counts as ended only when one restart brings no fragment either. */
  private probeEndOfStream(hls: Hls): void {
    this.clearRecoveryTimeout();
    hls.stopLoad();
    if (this.endOfStreamProbed) {
      this.deps.onSourceGone();
      return;
    }
    this.endOfStreamProbed = true;
    this.recoveryTimeout = setTimeout(() => hls.startLoad(), END_OF_STREAM_PROBE_MS);
  }

  private recoverFromMediaError(hls: Hls, { details }: ErrorData): void {
    const now = performance.now();
    if (now - this.lastMediaErrorAt > MEDIA_ERROR_SERIES_MS) this.mediaErrorRecoveryStep = 0;
    this.lastMediaErrorAt = now;
    this.clearRecoveryTimeout();
    if (
      details === ErrorDetails.MEDIA_SOURCE_REQUIRES_RESET &&
      now - this.lastResetRecreateAt > RECREATE_COOLDOWN_MS
    ) {
      this.lastResetRecreateAt = now;
      console.warn("[DAMVideoPlayer] hls.js asks for a full re-initialisation — re-creating the player");
      this.deps.onRequestRecreate();
      return;
    }
    if (this.mediaErrorRecoveryStep >= 2) {
      const isCodec =
        details === ErrorDetails.BUFFER_ADD_CODEC_ERROR ||
        details === ErrorDetails.BUFFER_INCOMPATIBLE_CODECS_ERROR;
      this.deps.onFatalError(isCodec ? UNSUPPORTED_FORMAT_TEXT : PLAYBACK_ERROR_TEXT);
      this.deps.teardownInstance();
      return;
    }
    if (this.mediaErrorRecoveryStep === 1) hls.swapAudioCodec();
    this.mediaErrorRecoveryStep += 1;
    hls.recoverMediaError();
  }

  private recoverFromNetworkError(
    { hls, video, isLowLatency }: FailingPlayer,
    error: ErrorData,
    { reloadSource, isAwaited = false }: { reloadSource: boolean; isAwaited?: boolean },
  ): void {
    const { details, response } = error;
    const now = performance.now();
    this.clearRecoveryTimeout();
    // The service may have been renewed, and its nodes have to learn of the viewer again.
    this.licenseSeries.clear();
    if (now - this.lastNetworkErrorAt > NETWORK_ERROR_WINDOW_MS) this.networkErrorWindowStartedAt = undefined;
    if (this.networkErrorWindowStartedAt === undefined) {
      this.networkErrorWindowStartedAt = now;
      this.networkErrorWindowUrl = this.deps.getCurrentManifestUrl();
    }
    this.lastNetworkErrorAt = now;
    const hasPersisted = now - this.networkErrorWindowStartedAt > NETWORK_ERROR_WINDOW_MS;
    const keepsBuffer = !isLowLatency && video.readyState > ReadyState.NOTHING && isMissedRefresh(error);
    const playsOn = keepsBuffer && video.readyState >= ReadyState.FUTURE_DATA;
    const isShown = hasPersisted && !isAwaited && !playsOn;
    if (isShown) {
      console.error(
        `[DAMVideoPlayer] Network errors persisted for ${NETWORK_ERROR_WINDOW_MS} ms (${details}, code ${response?.code ?? "?"}) — giving up`,
      );
      hls.stopLoad();
      this.deps.onFatalError(PLAYBACK_ERROR_TEXT);
    }
    const retry = () => {
      const url = this.deps.getCurrentManifestUrl();
      if (!url) return;
      // Reloading empties the element, and would return it to where this instance once started.
      const hasPosition = video.readyState > ReadyState.NOTHING || video.currentTime > 0;
      if (!isLowLatency && hasPosition) hls.config.startPosition = video.currentTime;
      if (reloadSource && (isShown || !keepsBuffer)) hls.loadSource(url);
      hls.startLoad(hls.config.startPosition);
    };
    const isQuick = isLowLatency && !hasPersisted;
    const soonMs = isQuick ? LOW_LATENCY_NETWORK_RETRY_MS : NETWORK_RETRY_MS;
    this.recoveryTimeout = setTimeout(retry, isShown ? SHOWN_ERROR_RETRY_MS : soonMs);
  }

  /**
   * hls.js asks for a license only at one moment. The service may be away just then, or a new node not know the session
   * or the presentation yet. A key is restricted for a moment while a monitor that was plugged in negotiates its
   * protection. And hls.js reports missing keys while it renews a license that has expired.
   */
  private retryLicense({ details }: ErrorData): boolean {
    const isRestricted = details === ErrorDetails.KEY_SYSTEM_STATUS_OUTPUT_RESTRICTED;
    const isRefused =
      details === ErrorDetails.KEY_SYSTEM_LICENSE_REQUEST_FAILED ||
      details === ErrorDetails.KEY_SYSTEM_NO_KEYS;
    if (!isRestricted && !isRefused) return false;
    const [patienceMs, seriesMs] = isRestricted
      ? [0, RECREATE_COOLDOWN_MS]
      : [NEW_NODE_MS, LICENSE_SERIES_MS];
    const now = performance.now();
    const url = this.deps.getCurrentManifestUrl();
    const series = this.licenseSeries.get(details);
    if (!series || series.url !== url || now - series.lastRetryAt > seriesMs) {
      this.licenseSeries.set(details, { url, startedAt: now, lastRetryAt: now });
    } else if (now - series.startedAt >= patienceMs) {
      // The viewer reads it, and their "Retry" begins a new series.
      this.licenseSeries.delete(details);
      return false;
    } else series.lastRetryAt = now;
    this.clearRecoveryTimeout();
    this.recoveryTimeout = setTimeout(() => this.deps.onRequestRecreate(), NETWORK_RETRY_MS);
    return true;
  }

  private giveUp(error: ErrorData): void {
    const { details } = error;
    if (!wasAborted(error)) {
      if (details === ErrorDetails.KEY_SYSTEM_SESSION_UPDATE_FAILED)
        this.deps.onFatalError(UNSUPPORTED_DEVICE_TEXT);
      else this.deps.onFatalError(PLAYBACK_ERROR_TEXT, causeOf(error));
    }
    if (details === ErrorDetails.KEY_SYSTEM_NO_ACCESS || details === ErrorDetails.KEY_SYSTEM_NO_SESSION) {
      this.deps.onDrmKeySystemFailed(details);
    }
    console.error("[DAMVideoPlayer] Unrecoverable error, destroying HLS");
    this.deps.teardownInstance();
  }
}

const isRefusedLicense = ({ details, response }: ErrorData): boolean =>
  details === ErrorDetails.KEY_SYSTEM_LICENSE_REQUEST_FAILED &&
  (response?.code === 401 || response?.code === 403);

/**
 * A playlist refresh that failed without a 4xx: what is buffered can play on. After a 4xx the URL may be outdated, so
 * the source is loaded again.
 */
const isMissedRefresh = ({ details, response }: ErrorData): boolean =>
  PLAYLIST_FAILURES.includes(details) && Math.floor((response?.code ?? 0) / 100) !== 4;

function causeOf(error: ErrorData): string | undefined {
  switch (error.details) {
    case ErrorDetails.KEY_SYSTEM_NO_ACCESS:
      return UNSUPPORTED_DEVICE_TEXT;
    case ErrorDetails.KEY_SYSTEM_LICENSE_REQUEST_FAILED:
      return isRefusedLicense(error) ? LICENSE_REFUSED_TEXT : LICENSE_FAILED_TEXT;
    case ErrorDetails.KEY_SYSTEM_STATUS_OUTPUT_RESTRICTED:
      return UNPROTECTED_SCREEN_TEXT;
    default:
      return undefined;
  }
}

function wasAborted({ response, error, stats }: ErrorData): boolean {
  return Boolean(response?.text?.includes("AbortError") || error?.name === "AbortError" || stats?.aborted);
}

/** URLs lose their query, which may hold a signature. */
function describeError(data: ErrorData, mediaState: object) {
  const { type, details, fatal, url, reason, response, error, networkDetails, sourceBufferName } = data;
  return {
    type,
    details,
    fatal,
    url: url && reportedPath(url),
    reason,
    responseCode: response?.code,
    responseText: response?.text?.slice(0, 200),
    errorName: error?.name,
    errorMessage: error?.message?.replace(/\?\S+/g, ""),
    networkRetry: networkDetails?.statusText,
    sourceBufferName,
    mediaState,
  };
}
