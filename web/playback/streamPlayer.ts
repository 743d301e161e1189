import Hls from "hls.js";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import {
  clearPlaybackCookieBackoff,
  ensurePlaybackCookie,
  scopeFromUrl,
  setActivePlaybackScope,
} from "../api/playbackAuth";
import { isMeetOnSafari } from "../api/requestPlatform";
import { announceRoom, withViewerParams } from "../api/viewerParams";
import { isFramed, isManagedMediaSourceOnly } from "../platform/platform";
import { reportedPath } from "../platform/redactUrl";
import { onMissedEvents } from "../realtime/socket";
import { DamType, PlaybackMode } from "../stores/vocabulary";
import { choosePath } from "./choosePath";
import { leavePlayback } from "./engine/leftPlayback";
import type { RoomPlayhead } from "./engine/useDamLiveRuntime";
import { usesFairplayMse } from "./player/drm/keySystems";
import { licenseBindingFor } from "./player/drm/license";
import { PLAYBACK_ERROR_TEXT, UNSUPPORTED_FORMAT_TEXT } from "./player/errorLadder";
import { type NativeFairplayDeps, playNativeFairplay } from "./player/fairplay/playNativeFairplay";
import { HlsPort } from "./player/hlsPort";
import { abortAllHlsLoads } from "./player/loader/hlsLoader";
import type { PlaybackContext } from "./player/qos/playbackSession";
import { trackNativePlayback } from "./player/qos/trackNativePlayback";
import { nativeFairplayOf, sourceKeyOf } from "./player/sourceKey";
import { waitAtGaps } from "./player/waitAtGaps";
import { watchElementPace, watchLoadingPace } from "./player/watchLoadingPace";
import { ReadyState, toTimeRanges } from "./sync/bufferedRanges";
import { announceSourceGone, type DAMClient } from "./sync/damClient";
import { assetToElementTime, setMediaOffset, storeDeclaredFrameRate } from "./sync/timeMapping";

const BACK_BUFFER_SECONDS = 30;
/** Loading that starts at the very end finds no fragment. */
const END_MARGIN_SECONDS = 0.25;
/** A first buffered range that starts later leaves the playhead in a hole. */
const START_HOLE_SECONDS = 0.05;
const SLOW_START_MS = 10_000;
/** A source that fails again this soon after it got a new media cookie fails for another reason, such as a slow 504. */
const COOKIE_RENEWAL_COOLDOWN_MS = 60_000;

export interface StreamPlayerState {
  /** Changes with every new or re-attached hls.js instance. */
  generation: number;
  /** The source has had a frame to show. */
  shown: boolean;
  /** The text of the retry overlay. */
  error: string | null;
  /** Where more is known than `error` says. */
  errorCause?: string;
  drmKeySystemFailed: boolean;
  /** Nothing can play inside the frame of another page. */
  frameBanner: boolean;
  /** The file loads more slowly than it plays. */
  isTooSlow: boolean;
}

export const INITIAL_PLAYER_STATE: StreamPlayerState = {
  generation: 0,
  shown: false,
  error: null,
  drmKeySystemFailed: false,
  frameBanner: false,
  isTooSlow: false,
};

export interface StreamPlayerDeps {
  meetingId: string;
  roomPlayhead: RoomPlayhead;
  /** Until the returned function is called, the element's play and pause events are not taken for the viewer's. */
  ignoreElementEvents(): (() => void) | undefined;
  onChange(change: Partial<StreamPlayerState>): void;
  onVideoHasData(): void;
  onReceivedMediaChange(): void;
  /** Another source took over the element. */
  onSourceReplaced(): void;
}

interface Source {
  video: HTMLVideoElement;
  url: string;
  key: string | null;
  assetId: string | undefined;
  /** The element shows it, and has not failed since. */
  isShown?: boolean;
}

/**
 * Gets a buffered stream into a video element: directly, through hls.js, or through Safari's own FairPlay playback.
 * Where the element stands and whether it plays is the playback engine's business.
 */
export class StreamPlayer {
  readonly port: HlsPort;
  /** True while the element plays HLS itself. */
  readonly nativeHlsRef = { current: false };
  private source: Source | undefined;
  /** Ends the playback path that was chosen for the source. An hls.js instance outlives it. */
  private pathLifetime = new AbortController();
  private hasSnappedToBuffer = false;
  private cookieRenewedAt = Number.NEGATIVE_INFINITY;
  private slowStartTimer: ReturnType<typeof setTimeout> | undefined;
  private stopCatchingUp: (() => void) | undefined;

  constructor(
    private readonly client: DAMClient,
    private readonly deps: StreamPlayerDeps,
  ) {
    this.port = new HlsPort({
      onReceivedMediaChange: () => deps.onReceivedMediaChange(),
      onFatalError: (error, errorCause) => {
        if (this.source) this.source.isShown = false;
        deps.onChange({ error, errorCause });
      },
      onDrmKeySystemFailed: () => deps.onChange({ drmKeySystemFailed: true }),
      onSourceGone: () => announceSourceGone(client.roomId),
      onRequestCookieReissue: (targetUrl) => void ensurePlaybackCookie({ targetUrl, force: true }),
      onRequestRecreate: () => this.restart(),
      getErrorContext: () => this.context(),
      getCurrentManifestUrl: () => this.source?.url,
      getVideo: () => this.source?.video,
    });
  }

  get assetId(): string | undefined {
    return this.source?.assetId;
  }

  /** Chooses how to play `url` and starts it. An hls.js instance that has this source already goes on. */
  open(video: HTMLVideoElement, url: string): void {
    const { client, port } = this;
    const data = client.getDAMStreamData();
    const source = { video, url, key: sourceKeyOf(client), assetId: data.assetId };
    const isNewSource = this.source !== undefined && this.source.key !== source.key;
    this.source = source;
    this.closePath();
    const { signal } = this.pathLifetime;
    // Outlives the path, like the instance that goes on loading while the room's URLs are refreshed.
    video.addEventListener("loadeddata", this.onLoadedData);
    this.stopCatchingUp ??= onMissedEvents(() => this.catchUp());

    const path = choosePath({
      isDirect: data.mode === PlaybackMode.DIRECT,
      isProtected: data.drmConfig !== undefined,
      nativeFairplay: nativeFairplayOf(data),
      isNewSource,
      instance: port.instance,
      isHlsSupported: Hls.isSupported(),
      isManagedMediaSourceOnly: isManagedMediaSourceOnly(),
      isFramed: isFramed(),
    });
    if (path.kind === "goOn") {
      port.renewTimeWindow();
      return;
    }
    if (isNewSource) this.forgetSource();
    // What was prefetched is for the first source.
    if (path.kind === "direct" || (isNewSource && path.kind !== "replaceSource")) {
      port.destroy();
      abortAllHlsLoads();
    }
    this.deps.onChange({ frameBanner: path.kind === "unsupported" && isFramed() });
    if (path.kind === "unsupported") {
      console.error("[DAMVideoPlayer] HLS not supported in this browser");
      // An iPhone below iOS 17.1, for instance. In a frame the banner says it.
      if (!isFramed()) this.deps.onChange({ error: UNSUPPORTED_FORMAT_TEXT });
      return;
    }
    announceRoom(client.roomId);
    if (!this.isScreenshare()) {
      setActivePlaybackScope({ kind: "viewer", roomId: client.roomId, meetingId: this.deps.meetingId });
    }
    switch (path.kind) {
      case "direct":
        this.playDirect(source, signal);
        break;
      case "replaceSource":
        this.replaceSource(source);
        break;
      case "nativeFairplay":
        this.playNatively(source, path.fairplay, signal);
        break;
      case "newInstance":
        this.playWithHls(source);
        break;
    }
  }

  closePath(): void {
    this.pathLifetime.abort();
    this.pathLifetime = new AbortController();
  }

  dispose(): void {
    if (this.source) leavePlayback(this.client, this.source.video, this.source.assetId);
    this.source?.video.removeEventListener("loadeddata", this.onLoadedData);
    this.source = undefined;
    this.stopCatchingUp?.();
    this.stopCatchingUp = undefined;
    this.closePath();
    this.port.destroy();
    this.cancelSlowStart();
  }

  /** The viewer pressed "Retry". */
  retry(): void {
    this.forgetRefusals();
    this.restart();
  }

  /** The element went on playing under an error; loading has to resume before its buffer runs out. */
  noteRecovered(): void {
    const hls = this.port.instance;
    if (this.source) this.source.isShown = true;
    this.deps.onChange({ error: null });
    if (!hls || hls.loadingEnabled) return;
    this.port.clearErrorState();
    hls.startLoad();
  }

  /**
   * hls.js retries through an outage, until a license is refused for too long. An element that loads its source itself
   * gives up at once, or waits long for its license.
   */
  private catchUp(): void {
    if (this.port.instance) return;
    this.forgetRefusals();
    if (this.source?.video.error || !this.source?.isShown) this.restart();
  }

  private forgetRefusals(): void {
    clearPlaybackCookieBackoff(this.source?.url);
    this.cookieRenewedAt = Number.NEGATIVE_INFINITY;
  }

  private restart(): void {
    this.deps.onChange({ error: null });
    this.port.clearErrorState();
    this.port.destroy();
    this.cancelSlowStart();
    if (this.source) this.open(this.source.video, this.source.url);
  }

  private forgetSource(): void {
    this.deps.onChange({ shown: false, error: null, drmKeySystemFailed: false, isTooSlow: false });
    this.deps.onSourceReplaced();
    this.hasSnappedToBuffer = false;
    this.cookieRenewedAt = Number.NEGATIVE_INFINITY;
  }

  private playDirect({ video, url }: Source, signal: AbortSignal): void {
    // An iPhone keeps the element, and with it what was measured of the last file.
    setMediaOffset(video, null);
    delete video.dataset.frameRate;
    this.deps.onChange({ generation: this.port.reattach({ forensic: false }) });
    trackNativePlayback(video, { ...this.context(), delivery: "progressive", drmSystems: [] }, signal);
    signal.addEventListener("abort", () => {
      video.removeAttribute("src");
      video.load();
    });
    video.addEventListener("error", () => void this.recoverDirect(url, signal), { signal });
    watchElementPace(video, (isTooSlow) => this.deps.onChange({ isTooSlow }), signal);
    void ensurePlaybackCookie({ targetUrl: url }).then(() => {
      if (signal.aborted) return;
      video.src = withViewerParams(url);
      video.load();
      // An element without data takes it for its start.
      video.currentTime = this.startPosition(video);
      void this.declareFrameRate(video, signal);
    });
  }

  /** No playlist does it for a directly played file. */
  private async declareFrameRate(video: HTMLVideoElement, signal: AbortSignal): Promise<void> {
    try {
      const { readRemoteFrameRate } = await import("./sync/readRemoteFrameRate");
      const frameRate = await readRemoteFrameRate(video.src, signal);
      if (!signal.aborted) storeDeclaredFrameRate(video, [{ frameRate }]);
    } catch (error) {
      if (!signal.aborted) console.info("[DAMVideoPlayer] The film's header can't be read:", error);
    }
  }

  /**
   * The element's requests carry nothing but the browser's one media cookie, which a list of files or another tab may
   * have replaced. The element doesn't say whether it was refused.
   */
  private async recoverDirect(url: string, signal: AbortSignal): Promise<void> {
    if (performance.now() - this.cookieRenewedAt < COOKIE_RENEWAL_COOLDOWN_MS) {
      // Safari sends no cookie from a page in Meet's frame, so no retry can help there.
      this.deps.onChange(isMeetOnSafari() ? { frameBanner: true } : { error: PLAYBACK_ERROR_TEXT });
      return;
    }
    await ensurePlaybackCookie({ targetUrl: url, force: true });
    if (signal.aborted) return;
    this.cookieRenewedAt = performance.now();
    this.restart();
  }

  private playWithHls(source: Source): void {
    const { video } = source;
    const { hls, generation } = this.create(source);
    const placeAtStart = () => {
      if (this.isScreenshare()) return;
      // The engine may have placed the element already; a network retry has emptied it while the room went on.
      const position = video.currentTime || this.startPosition(video);
      hls.config.startPosition = position;
      if (position > video.currentTime) video.currentTime = position;
    };
    hls.on(Hls.Events.MANIFEST_PARSED, placeAtStart);
    hls.on(Hls.Events.FRAG_LOADED, () => {
      if (this.slowStartTimer) this.armSlowStart(video);
      this.deps.onChange({ error: null });
    });
    // Also before the first request, whose loader prefetches the first segment only for a start at 0.
    this.loadWithCookie(hls, generation, source.url, placeAtStart);
  }

  private replaceSource({ video, url }: Source): void {
    const hls = this.port.instance;
    if (!hls) return;
    const generation = this.port.reattach({
      forensic: this.isForensic(url),
      measureMediaOffset: this.client.getDAMStreamData().damType === DamType.MEDIAPACKAGE,
    });
    this.deps.onChange({ generation });
    hls.stopLoad();
    if (!this.isScreenshare()) hls.config.startPosition = 0;
    this.loadWithCookie(hls, generation, url);
    this.armSlowStart(video);
  }

  private playNatively(source: Source, fairplay: NativeFairplayDeps["fairplay"], signal: AbortSignal): void {
    const { video, url } = source;
    const { deps } = this;
    if (!Hls.isSupported()) console.info("[DAMVideoPlayer] no MSE — FairPlay source → native FairPlay path");
    this.nativeHlsRef.current = true;
    signal.addEventListener("abort", () => {
      this.nativeHlsRef.current = false;
    });
    // The runtime wires itself to the element anew for each generation.
    deps.onChange({ generation: this.port.reattach({ forensic: false }) });
    watchElementPace(video, (isTooSlow) => deps.onChange({ isTooSlow }), signal);
    void playNativeFairplay(video, url, signal, {
      fairplay,
      client: this.client,
      context: this.context(),
      shouldBePlaying: () => deps.roomPlayhead().playing,
      startPosition: () => this.startPosition(video),
      ignoreElementEvents: deps.ignoreElementEvents,
      onShown: () => this.show(),
      onError: (error) => {
        source.isShown = false;
        deps.onChange({ error });
      },
      onKeySystemFailed: () => deps.onChange({ drmKeySystemFailed: true }),
    });
  }

  private create({ video, url }: Source) {
    const data = this.client.getDAMStreamData();
    const created = this.port.create(video, {
      backBufferLength: BACK_BUFFER_SECONDS,
      startPosition: this.startPosition(video),
      lowLatency: this.isScreenshare(),
      forensic: this.isForensic(url),
      measureMediaOffset: data.damType === DamType.MEDIAPACKAGE,
      drmConfig: data.drmConfig,
      drmLicenseBinding: licenseBindingFor({ ...data, meetingId: this.deps.meetingId }),
      fairplayMse: usesFairplayMse(data),
    });
    const { hls, generation } = created;
    this.deps.onChange({ generation });
    if (this.isScreenshare()) {
      logScreenshare(hls, url);
    } else {
      waitAtGaps(hls, video);
      watchLoadingPace(hls, (isTooSlow) => this.deps.onChange({ isTooSlow }));
    }
    hls.on(Hls.Events.BUFFER_APPENDED, (_, { type }) => {
      if (this.hasSnappedToBuffer || type === "audio" || video.buffered.length === 0) return;
      this.hasSnappedToBuffer = true;
      const hole = (toTimeRanges(video.buffered)[0]?.[0] ?? 0) - video.currentTime;
      if (hole > START_HOLE_SECONDS) video.currentTime += hole;
    });
    return created;
  }

  private loadWithCookie(hls: Hls, generation: number, url: string, prepare?: () => void): void {
    const load = () => {
      prepare?.();
      hls.loadSource(url);
    };
    void ensurePlaybackCookie({ targetUrl: url }).then(() => this.port.whenAttached(generation, load));
  }

  /** Where any kind of player starts, in element time. From there on, the playback engine keeps it in step. */
  private startPosition(video: HTMLVideoElement): number {
    const { position, until } = this.deps.roomPlayhead();
    const end = until ?? this.client.getDuration();
    return assetToElementTime(video, end > 1 ? Math.min(position, end - END_MARGIN_SECONDS) : position);
  }

  private readonly onLoadedData = ({ target }: Event): void => {
    const { client } = this;
    const { duration } = target as HTMLVideoElement;
    const { damType, assetId = "" } = client.getDAMStreamData();
    this.cancelSlowStart();
    if (Number.isFinite(duration)) {
      const isMeasurable = damType !== DamType.MEDIAPACKAGE && !this.isScreenshare();
      if (isMeasurable && !(client.getDuration() > 0)) client.updateStream({ duration });
      mixpanelService.track(MixpanelEvent.MeetingRoomDAMLoad, { roomId: client.roomId, assetId, duration });
    }
    // Safari's own player has data before it stands at the room's position.
    if (!this.nativeHlsRef.current) this.show();
  };

  private show(): void {
    if (this.source) this.source.isShown = true;
    this.deps.onVideoHasData();
    this.deps.onChange({ shown: true });
  }

  private armSlowStart(video: HTMLVideoElement): void {
    clearTimeout(this.slowStartTimer);
    this.slowStartTimer = setTimeout(() => {
      this.slowStartTimer = undefined;
      if (video.readyState < ReadyState.CURRENT_DATA)
        this.deps.onChange({ error: "Stream is taking too long to respond." });
    }, SLOW_START_MS);
  }

  private cancelSlowStart(): void {
    clearTimeout(this.slowStartTimer);
    this.slowStartTimer = undefined;
  }

  private isScreenshare(): boolean {
    return this.client.getDAMStreamData().damType === DamType.MEDIAMTX;
  }

  private isForensic(url: string): boolean {
    return this.isScreenshare() && scopeFromUrl(url)?.kind === "forensic-screenshare";
  }

  private context(): PlaybackContext {
    const { roomId } = this.client;
    const { assetId, publishStreamId, damType, mode } = this.client.getDAMStreamData();
    return {
      roomId,
      meetingId: this.deps.meetingId,
      assetId: publishStreamId ?? assetId,
      damType,
      playbackMode: mode,
    };
  }
}

function logScreenshare(hls: Hls, url: string): void {
  const log = (text: string) => console.debug(`[BufferedScreenshare] ${text}`);
  log(`recreateHlsInstance url=${reportedPath(url)}`);
  hls.on(Hls.Events.MANIFEST_LOADING, (_, { url }) => log(`loadSource url=${reportedPath(url)}`));
  hls.on(Hls.Events.MANIFEST_PARSED, (_, { levels }) => log(`manifest parsed levels=${levels.length}`));
  hls.on(Hls.Events.LEVEL_LOADED, (_, { details }) =>
    log(`level live=${details.live} target=${details.targetduration}`),
  );
  hls.on(Hls.Events.FRAG_LOADED, (_, { frag }) =>
    log(`fragment sn=${frag.sn} duration=${frag.duration.toFixed(2)}`),
  );
  hls.on(Hls.Events.ERROR, (_, { fatal, type, details, response }) =>
    console.warn(
      `[BufferedScreenshare] error fatal=${fatal} ${type}/${details} HTTP ${response?.code ?? "-"}`,
    ),
  );
}
