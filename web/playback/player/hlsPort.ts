import Hls, { type HlsConfig } from "hls.js";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { HlsLevelFacts } from "../../media/info/receivedMedia";
import type { DrmConfig } from "../../realtime/events/files";
import { bufferedAhead } from "../sync/bufferedRanges";
import { setMediaOffset, storeDeclaredFrameRate } from "../sync/timeMapping";
import { attachFairplayDiagnostics, fairplayMseConfig } from "./drm/fairplayMse";
import { capPlayReadyRate, clearMediaKeys, keySystemConfig } from "./drm/keySystemConfig";
import { configuredDrmSystems, keySystemOfKeyFormat } from "./drm/keySystems";
import { type DrmLicenseBinding, LICENSE_TIMEOUT_MS } from "./drm/license";
import {
  ErrorLadder,
  type ErrorLadderDeps,
  PLAYBACK_ERROR_TEXT,
  type PlaybackErrorType,
} from "./errorLadder";
import { type FrozenPlayheadUnfreeze, unfreezePlayhead, watchFrozenPlayhead } from "./frozenPlayhead";
import { applyManifestLoadPolicy, bufferedConfig, LICENSE_LOAD_POLICY, lowLatencyConfig } from "./hlsConfig";
import { attachLiveEdgeController } from "./liveEdge";
import { noteLicenseResponse, noteLiveJump, readLicenseResponse } from "./qos/deliveryQos";
import { PlaybackReporter } from "./qos/playbackReporter";
import type { PlaybackContext, PlaybackEndReason } from "./qos/playbackSession";
import { trackHlsPlayback } from "./qos/trackHlsPlayback";
import { renewTimeWindow } from "./renewTimeWindow";
import { startDemuxer } from "./startDemuxer";
import { trackMediaOffset } from "./trackMediaOffset";

const LATENCY_LOG_INTERVAL_MS = 5000;

export interface HlsPortCallbacks
  extends Omit<ErrorLadderDeps, "trackError" | "snapshotMediaState" | "teardownInstance"> {
  onReceivedMediaChange(): void;
  getErrorContext(): PlaybackContext;
  /** The element that viewers see now. */
  getVideo?(): HTMLVideoElement | undefined;
}

export interface HlsPortOptions {
  /** For a buffered screenshare. */
  lowLatency?: boolean;
  forensic?: boolean;
  /** Seconds that are kept behind the playhead. */
  backBufferLength?: number;
  startPosition?: number;
  /** For a MediaPackage file. */
  measureMediaOffset?: boolean;
  drmConfig?: DrmConfig;
  drmLicenseBinding?: DrmLicenseBinding;
  /** Plays FairPlay through hls.js. */
  fairplayMse?: boolean;
}

/** One hls.js instance, and everything that ends with it. */
interface Player {
  hls: Hls;
  video: HTMLVideoElement;
  isLowLatency: boolean;
  forensic: boolean;
  drmConfig: DrmConfig | undefined;
  createdAt: number;
  lifetime: AbortController;
  reporter: PlaybackReporter;
  /** Set while a protected instance waits for the element's old media keys to clear. */
  pendingAttach?: (() => void)[];
}

/**
 * Owns a player's hls.js instance, at most one at a time. Every instance, and every new source on a kept instance,
 * has its own generation, by which deferred work can tell that it is stale.
 */
export class HlsPort {
  private player: Player | undefined;
  private _generation = 0;
  private readonly ladder: ErrorLadder;

  constructor(private readonly callbacks: HlsPortCallbacks) {
    this.ladder = new ErrorLadder({
      ...callbacks,
      trackError: (detail, type) => this.trackError(detail, type),
      snapshotMediaState: () => this.snapshotMediaState(),
      teardownInstance: () => this.destroy(),
    });
  }

  get generation(): number {
    return this._generation;
  }

  get instance(): Hls | null {
    return this.player?.hls ?? null;
  }

  get hasPendingDrmAttach(): boolean {
    return this.player?.pendingAttach !== undefined;
  }

  /** Replaces the instance. Load its source through `whenAttached`. */
  create(video: HTMLVideoElement, options: HlsPortOptions = {}): { hls: Hls; generation: number } {
    this.destroy();
    const { lowLatency = false, forensic = false, drmConfig } = options;
    const lifetime = new AbortController();
    const reporter = new PlaybackReporter(video, lifetime.signal);
    startDemuxer();
    const hls = new Hls(buildConfig(options, (request) => watchLicense(request, reporter)));
    const player = {
      hls,
      video,
      isLowLatency: lowLatency,
      forensic,
      drmConfig,
      createdAt: performance.now(),
      lifetime,
      reporter,
    };
    this.player = player;
    this._generation += 1;
    this.ladder.noteNewInstance();
    this.wire(player, options);
    if (drmConfig && video.mediaKeys) void this.attachAfterMediaKeysClear(player);
    else hls.attachMedia(video);
    return { hls, generation: this._generation };
  }

  /** Keeps the instance for another source on the same element. Returns the new generation. */
  reattach({
    forensic = false,
    measureMediaOffset,
  }: Pick<HlsPortOptions, "forensic" | "measureMediaOffset">): number {
    this.ladder.clearErrorState();
    this.cancelRecovery();
    if (this.player) {
      const { hls, video } = this.player;
      this.player.forensic = forensic;
      this.applyManifestLoadPolicy(hls, forensic);
      followMediaOffset(hls, video, measureMediaOffset);
    }
    this._generation += 1;
    return this._generation;
  }

  /** Takes up the time window of a renewed URL: the next load of a sealed channel's playlist then brings its end. */
  renewTimeWindow(): void {
    const url = this.callbacks.getCurrentManifestUrl();
    if (this.player && url) renewTimeWindow(this.player.hls, url);
  }

  applyManifestLoadPolicy(hls: Hls, forensic: boolean): void {
    applyManifestLoadPolicy(hls, forensic);
  }

  /** Ends what has been scheduled after an error. */
  cancelRecovery(): void {
    this.ladder.clearRecoveryTimeout();
  }

  /** Destroys the instance, if there is one. The port can create another. */
  destroy(): void {
    this.cancelRecovery();
    this.teardownInstance();
  }

  /** Like `destroy`, but a retry that has been scheduled stays so. */
  teardownInstance(): void {
    const { player } = this;
    this.player = undefined;
    if (!player) return;
    // First, because detaching resets the frame counters that the playback session reads.
    player.lifetime.abort();
    player.hls.stopLoad();
    player.hls.detachMedia();
    player.hls.destroy();
  }

  clearErrorState(): void {
    this.ladder.clearErrorState();
  }

  /** @public */
  reportPlaybackSummary(unloading: boolean, endReason?: PlaybackEndReason): void {
    this.player?.reporter.reportPlaybackSummary(unloading, endReason);
  }

  /** @public */
  resumePlaybackAfterBfcache(): void {
    this.player?.reporter.resumePlaybackAfterBfcache();
  }

  /** @public */
  endPlaybackSoon(): void {
    this.player?.reporter.endPlaybackSoon();
  }

  isCurrent(generation: number): boolean {
    return this.player !== undefined && generation === this._generation;
  }

  onCurrent(generation: number, task: () => void): void {
    if (this.isCurrent(generation)) task();
  }

  /** Runs `task` as soon as the instance has its element, unless the generation is stale by then. */
  whenAttached(generation: number, task: () => void): void {
    const run = () => this.onCurrent(generation, task);
    if (this.isCurrent(generation) && this.player?.pendingAttach) this.player.pendingAttach.push(run);
    else run();
  }

  /** Describes what is being received; undefined until anything is known. */
  receivedMedia(): HlsLevelFacts | undefined {
    if (!this.player) return undefined;
    const { reporter, video } = this.player;
    if (!reporter.session && !video.videoWidth) return undefined;
    const { videoCodec, audioCodec, videoRange, frameRate, audioChannels } =
      reporter.session?.description ?? {};
    const size = { width: video.videoWidth || undefined, height: video.videoHeight || undefined };
    return { videoCodec, audioCodec, videoRange, frameRate, audioChannels, ...size };
  }

  private wire(player: Player, options: HlsPortOptions): void {
    const { hls, video, isLowLatency, drmConfig, reporter } = player;
    const { signal } = player.lifetime;
    const { getErrorContext, onReceivedMediaChange } = this.callbacks;
    const isFairplayMse = Boolean(options.fairplayMse && drmConfig?.fairplay);

    hls.on(Hls.Events.MANIFEST_PARSED, (_, { levels }) => {
      storeDeclaredFrameRate(video, levels);
      // The URL may have been renewed while this playlist was loading.
      this.renewTimeWindow();
    });
    hls.on(Hls.Events.MEDIA_ATTACHED, () => {
      console.debug("[DAMVideoPlayer] media attached", JSON.stringify(this.snapshotMediaState()));
    });
    // hls.js has ignored a playlist that arrived before its media source was open, and would start loading only with its
    // next tick, up to 100 ms later. Once only: after a recovery it goes on where it was.
    hls.once(Hls.Events.MEDIA_ATTACHED, () => {
      if (!isLowLatency && hls.levels.length > 0) hls.startLoad(hls.config.startPosition);
    });
    hls.on(Hls.Events.KEY_LOADED, (_, { keyInfo }) => {
      if (keySystemOfKeyFormat(keyInfo.decryptdata.keyFormat) === "playready") capPlayReadyRate(hls);
    });
    video.addEventListener("resize", onReceivedMediaChange, { signal });
    trackHlsPlayback(hls, reporter, {
      lowLatency: isLowLatency,
      drm: drmConfig !== undefined,
      drmSystemUsed: isFairplayMse ? "fairplay" : undefined,
      getContext: getErrorContext,
      onMediaChange: onReceivedMediaChange,
    });
    if (isFairplayMse) attachFairplayDiagnostics(hls, video, signal);
    followMediaOffset(hls, video, options.measureMediaOffset);

    if (isLowLatency) {
      const detach = attachLiveEdgeController(hls, video, { onJump: () => noteLiveJump(reporter.qos) });
      signal.addEventListener("abort", detach);
      const latencyTimer = setInterval(() => logLatency(hls, video), LATENCY_LOG_INTERVAL_MS);
      signal.addEventListener("abort", () => clearInterval(latencyTimer));
    } else {
      const getElement = () => this.callbacks.getVideo?.() ?? video;
      let lastUnfreeze: FrozenPlayheadUnfreeze | undefined;
      const stopFrozenWatch = watchFrozenPlayhead(
        getElement,
        (unfreeze) => {
          lastUnfreeze = unfreeze;
        },
        () => lastUnfreeze,
      );
      signal.addEventListener("abort", stopFrozenWatch);
      hls.on(Hls.Events.ERROR, (_, { details }) => {
        if (details !== Hls.ErrorDetails.BUFFER_STALLED_ERROR) return;
        lastUnfreeze = unfreezePlayhead(getElement(), lastUnfreeze, performance.now()) ?? lastUnfreeze;
      });
    }

    hls.on(Hls.Events.FRAG_LOADED, () => this.ladder.noteFragmentLoaded());
    this.installErrorHandler(player);
  }

  private installErrorHandler(player: Player): void {
    player.hls.on(Hls.Events.ERROR, (_, error) => {
      if (!player.lifetime.signal.aborted) this.ladder.handle(player, error);
    });
  }

  private async attachAfterMediaKeysClear(player: Player): Promise<void> {
    const generation = this._generation;
    const waiting: (() => void)[] = [];
    player.pendingAttach = waiting;
    console.info(
      `[DAMVideoPlayer] DRM source on an element that still holds MediaKeys — clearing them before attach (generation ${generation})`,
    );
    try {
      await clearMediaKeys(player.video);
    } catch (error) {
      if (this.player !== player) return;
      const { name: errorName, message: errorMessage } = error as Error;
      console.error(
        "[DAMVideoPlayer] Could not clear the previous MediaKeys — not attaching the DRM player",
        JSON.stringify({ errorName, errorMessage, generation }),
      );
      this.trackError("mediaKeysClearFailed", "drm");
      this.destroy();
      this.callbacks.onFatalError(PLAYBACK_ERROR_TEXT);
      return;
    }
    if (this.player !== player) return;
    player.pendingAttach = undefined;
    player.hls.attachMedia(player.video);
    for (const task of waiting) task();
  }

  private trackError(error: string, errorType: PlaybackErrorType): void {
    const { roomId, assetId } = this.callbacks.getErrorContext();
    const drmConfig = this.player?.drmConfig;
    mixpanelService.track(MixpanelEvent.MeetingRoomDAMError, {
      roomId,
      assetId,
      error,
      errorType,
      isDrmStream: drmConfig !== undefined,
      drmSystems: configuredDrmSystems(drmConfig),
    });
  }

  /** For the log. */
  snapshotMediaState(): object {
    if (!this.player) return {};
    const { hls, video, createdAt } = this.player;
    const { mediaSource, tracks } = (hls as unknown as HlsBufferInternals).bufferController ?? {};
    return {
      hlsVersion: Hls.version,
      msType: mediaSource?.constructor.name,
      msReadyState: mediaSource?.readyState,
      sbVideoUpdating: (tracks?.video ?? tracks?.audiovideo)?.buffer?.updating,
      sbAudioUpdating: tracks?.audio?.buffer?.updating,
      visibility: document.visibilityState,
      hasFocus: document.hasFocus(),
      videoReadyState: video.readyState,
      videoCurrentTime: Number(video.currentTime.toFixed(2)),
      videoPaused: video.paused,
      videoErrorCode: video.error?.code ?? null,
      mmsAvailable: "ManagedMediaSource" in window,
      generation: this._generation,
      msSinceCreate: Math.round(performance.now() - createdAt),
    };
  }
}

/** Private fields of hls.js, read for diagnostics only. */
interface HlsBufferInternals {
  bufferController?: { mediaSource?: MediaSource | null; tracks?: Record<string, { buffer?: SourceBuffer }> };
}

function buildConfig(
  options: HlsPortOptions,
  onLicenseRequest: (request: XMLHttpRequest) => void,
): Partial<HlsConfig> {
  const { backBufferLength = 0, startPosition = 0, drmConfig, drmLicenseBinding = {} } = options;
  const base = options.lowLatency
    ? lowLatencyConfig(options.forensic ?? false)
    : bufferedConfig({ backBufferLength, startPosition });
  if (!drmConfig) return base;
  const keySystems =
    options.fairplayMse && drmConfig.fairplay
      ? fairplayMseConfig(drmConfig.fairplay, drmLicenseBinding)
      : keySystemConfig(drmConfig, drmLicenseBinding);
  return {
    ...base,
    ...keySystems,
    keyLoadPolicy: LICENSE_LOAD_POLICY,
    licenseXhrSetup(request, ...rest) {
      onLicenseRequest(request);
      // hls.js applies its load policy's time limits to everything but licenses.
      request.timeout = LICENSE_TIMEOUT_MS;
      return keySystems.licenseXhrSetup?.call(this, request, ...rest);
    },
  };
}

function followMediaOffset(hls: Hls, video: HTMLVideoElement, isMeasured = false): void {
  if (isMeasured) trackMediaOffset(hls, video);
  else setMediaOffset(video, null);
}

function watchLicense(request: XMLHttpRequest, reporter: PlaybackReporter): void {
  const startedAt = performance.now();
  // Taken now: a refusal ends the session before "loadend" fires.
  const { qos } = reporter;
  request.addEventListener("loadend", () => {
    noteLicenseResponse(qos, readLicenseResponse(request, performance.now() - startedAt));
  });
}

function logLatency(hls: Hls, video: HTMLMediaElement): void {
  const seconds = (value: number | null) =>
    value === null || !Number.isFinite(value) ? "?" : value.toFixed(2);
  console.debug(
    `[DAMVideoPlayer] live latency=${seconds(hls.latency)}s target=${seconds(hls.targetLatency)}s bufferAhead=${seconds(bufferedAhead(video))}s rate=${seconds(video.playbackRate)}`,
  );
}
