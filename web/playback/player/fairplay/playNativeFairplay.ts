import { ensurePlaybackCookie } from "../../../api/playbackAuth";
import { isPositiveNumber } from "../../../lib/numbers";
import type { DrmConfig } from "../../../realtime/events/files";
import { sharedStore } from "../../../stores/sharedStore";
import { isPlayRefusal } from "../../../stores/viewerSound";
import { DamType } from "../../../stores/vocabulary";
import { ReadyState } from "../../sync/bufferedRanges";
import type { DAMClient } from "../../sync/damClient";
import {
  type BufferedPlaybackState,
  damDisplayTimeAtom,
  damPlaybackStateAtom,
} from "../../sync/playbackState";
import { pauseMedia, resumeMedia } from "../../sync/systemPause";
import { setMediaOffset } from "../../sync/timeMapping";
import {
  LICENSE_FAILED_TEXT,
  LICENSE_REFUSED_TEXT,
  licenseBindingFor,
  licenseUrlWithKid,
  uncachedCertificateUrl,
} from "../drm/license";
import { PLAYBACK_ERROR_TEXT } from "../errorLadder";
import type { PlaybackContext } from "../qos/playbackSession";
import { trackNativePlayback } from "../qos/trackNativePlayback";
import { attachNativeFairplay, createLicenseBudget } from "./attachNativeFairplay";
import {
  createSourceStalenessCheck,
  isRecoverableMediaError,
  jumpToRoomPosition,
  retryOnIosMediaError,
  scheduleUnlessStale,
} from "./sourceRecovery";
import { createWebKitMediaKeys, type WebKitVideoElement } from "./webkitElement";

const START_UP_MS = 15_000;
const RELOAD_DELAY_MS = 3000;
const MAX_RELOADS = 5;
/** A source that fails before it has any data may simply not exist yet. */
const MAX_RELOADS_WITHOUT_DATA = 15;
const MIN_RESTORED_POSITION_SECONDS = 0.25;
const MEDIA_ERR_DECODE = 3;
const MEDIA_ERR_SRC_NOT_SUPPORTED = 4;

export interface NativeFairplayDeps {
  client: DAMClient;
  context: PlaybackContext;
  fairplay: NonNullable<DrmConfig["fairplay"]>;
  shouldBePlaying(): boolean;
  startPosition(): number;
  ignoreElementEvents(): (() => void) | undefined;
  /** Called once, when the element shows the room's frame. */
  onShown(): void;
  onError(message: string): void;
  onKeySystemFailed(): void;
}

/** Has Safari play a FairPlay stream with its own HLS player, until `signal` aborts. */
export function playNativeFairplay(
  video: HTMLVideoElement,
  url: string,
  signal: AbortSignal,
  deps: NativeFairplayDeps,
): Promise<void> {
  const Path = /iPhone|iPad|iPod/.test(navigator.userAgent) ? IosPath : SafariPath;
  return new Path(video as WebKitVideoElement, url, signal, deps).start();
}

abstract class NativeFairplayPath {
  protected readonly budget = createLicenseBudget();
  protected readonly isFile: boolean;
  private isShown = false;
  private reloads = 0;

  constructor(
    protected readonly video: WebKitVideoElement,
    protected readonly url: string,
    protected readonly signal: AbortSignal,
    protected readonly deps: NativeFairplayDeps,
  ) {
    this.isFile = deps.context.damType !== DamType.MEDIAMTX;
  }

  /** Wires the element, once the key requests are being answered. */
  protected abstract listen(): void;
  /** Gives the element its source, once the media cookie is there. */
  protected abstract load(): void;

  async start(): Promise<void> {
    const { video, signal, deps } = this;
    const { client, context, fairplay } = deps;
    setMediaOffset(video, null);
    delete video.dataset.frameRate;
    const idle = {
      isPlaying: false,
      isSeekLoading: false,
      controlsDisabled: false,
      ingestPending: false,
      isLooping: false,
    };
    sharedStore.set(damPlaybackStateAtom, { ...idle, roomId: client.roomId, isBuffering: true });
    sharedStore.set(damDisplayTimeAtom, 0);
    trackNativePlayback(
      video,
      { ...context, delivery: this.isFile ? undefined : "hls", drmSystems: ["fairplay"] },
      signal,
    );
    signal.addEventListener("abort", () => this.detachFairplayElement());

    const certificate = await this.fetchCertificate();
    if (!certificate || signal.aborted) return;
    const binding = licenseBindingFor(context);
    const detachKeys = attachNativeFairplay(video, {
      certificate,
      budget: this.budget,
      licenseUrlFor: (kid) => licenseUrlWithKid(fairplay, binding, kid),
      // Safari decodes no frame until it has played.
      onLicensed: () => this.play(() => this.shouldBePlaying() || pauseMedia(video)),
      onFailure: (kind) => this.fail(kind === "refused" ? LICENSE_REFUSED_TEXT : LICENSE_FAILED_TEXT),
      onKeySystemFailed: deps.onKeySystemFailed,
    });
    signal.addEventListener("abort", detachKeys);
    this.on("waiting", () => this.publish({ isBuffering: true }));
    this.on("playing", () => this.publish({ needsGesture: false }));
    this.on("pause", () => {
      this.publish({ isPlaying: false });
      // Nobody can pause a screenshare.
      if (!this.isFile && video.paused && !video.ended && !document.hidden && this.shouldBePlaying())
        this.play();
    });
    this.on("timeupdate", () => sharedStore.set(damDisplayTimeAtom, video.currentTime));
    this.on("durationchange", () => this.noteDuration());
    this.listen();
    await ensurePlaybackCookie({ targetUrl: this.url });
    if (signal.aborted) return;
    this.ignoreStartUpEvents();
    this.load();
  }

  protected detachFairplayElement(): void {
    pauseMedia(this.video);
    this.video.removeAttribute("src");
    // Only now the last frame goes, also from picture-in-picture.
    this.video.load();
  }

  protected on(event: keyof HTMLMediaElementEventMap, listener: () => void, once = false): void {
    this.video.addEventListener(event, listener, { signal: this.signal, once });
  }

  protected shouldBePlaying(): boolean {
    return this.deps.shouldBePlaying();
  }

  protected play(onPlaying?: () => unknown): void {
    resumeMedia(this.video).then(
      () => this.signal.aborted || onPlaying?.(),
      (error) => {
        if (isPlayRefusal(error) && !this.signal.aborted) this.publish({ needsGesture: true });
      },
    );
  }

  protected publish(change: Partial<BufferedPlaybackState>): void {
    const { roomId } = this.deps.client;
    sharedStore.set(damPlaybackStateAtom, (state) =>
      state?.roomId === roomId ? { ...state, ...change } : state,
    );
  }

  protected show(): void {
    if (!this.isShown) this.deps.onShown();
    this.isShown = true;
  }

  /** Returns whether the element had to move. */
  protected jumpToRoomPosition(): boolean {
    return this.isFile && jumpToRoomPosition(this.video, { position: this.deps.startPosition() });
  }

  /** Logs an error of the element, and has `load` load the source again with a new media cookie. */
  protected recover(load: () => void): void {
    const { video, url, signal } = this;
    const { networkState, readyState } = video;
    const { code, message } = video.error ?? {};
    console.error(
      `[FairPlay] ERROR code=${code} message="${message}" networkState=${networkState} readyState=${readyState}`,
    );
    const hasNoSource = code === MEDIA_ERR_SRC_NOT_SUPPORTED && readyState === ReadyState.NOTHING;
    this.scheduleReload(hasNoSource ? MAX_RELOADS_WITHOUT_DATA : MAX_RELOADS, async (attempt) => {
      if (code === MEDIA_ERR_DECODE && attempt === MAX_RELOADS) {
        video.webkitSetMediaKeys(createWebKitMediaKeys());
      }
      await ensurePlaybackCookie({ targetUrl: url, force: true });
      if (!signal.aborted) load();
    });
  }

  /**
   * Calls `reload` with the attempt's number a while after a decode or source error, up to `limit` times. Any other
   * error is shown, with its "Retry".
   */
  protected scheduleReload(limit: number, reload: (attempt: number) => unknown): void {
    if (this.budget.refused) return;
    const { video, url, budget, signal } = this;
    if (!isRecoverableMediaError(video.error?.code) || this.reloads >= limit) {
      this.fail(PLAYBACK_ERROR_TEXT);
      return;
    }
    const attempt = ++this.reloads;
    const hasOtherSource = createSourceStalenessCheck(video, url);
    const isStale = () => budget.refused || hasOtherSource();
    scheduleUnlessStale(signal, () => reload(attempt), RELOAD_DELAY_MS, isStale);
  }

  protected fail(message: string): void {
    this.deps.onError(message);
    this.publish({ isBuffering: false });
  }

  private async fetchCertificate(): Promise<Uint8Array | undefined> {
    try {
      const response = await fetch(uncachedCertificateUrl(this.deps.fairplay.certificateUrl), {
        signal: this.signal,
      });
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      return new Uint8Array(await response.arrayBuffer());
    } catch (error) {
      if (this.signal.aborted) return undefined;
      console.error("[FairPlay] cert fetch failed:", error);
      this.fail(LICENSE_FAILED_TEXT);
      return undefined;
    }
  }

  /** The play and pause events of the start-up are not the viewer's. */
  private ignoreStartUpEvents(): void {
    const startUp = new AbortController();
    const stopIgnoring = this.deps.ignoreElementEvents();
    const end = () => {
      clearTimeout(timer);
      startUp.abort();
      stopIgnoring?.();
    };
    const timer = setTimeout(end, START_UP_MS);
    this.video.addEventListener("canplay", end, { signal: startUp.signal });
    this.signal.addEventListener("abort", end, { signal: startUp.signal });
  }

  private noteDuration(): void {
    const { video } = this;
    if (!isPositiveNumber(video.duration)) return;
    this.deps.client.updateStream({ duration: video.duration });
    // Safari stays stalled when a live playlist gets its end, until it is started again.
    if (video.paused || video.played.length === 0 || video.readyState >= ReadyState.FUTURE_DATA) return;
    pauseMedia(video);
    this.play();
  }
}

class IosPath extends NativeFairplayPath {
  protected listen(): void {
    this.on("playing", () => {
      this.show();
      this.publish({ isBuffering: false, isPlaying: true });
    });
    if (this.isFile) {
      this.on("error", () => this.recover(() => this.load()));
      return;
    }
    const { video, url, signal } = this;
    const stopRetries = retryOnIosMediaError(video, url, {
      load: () => this.budget.refused || this.load(),
      onGivenUp: () => this.budget.refused || this.fail(PLAYBACK_ERROR_TEXT),
    });
    signal.addEventListener("abort", stopRetries);
  }

  protected load(): void {
    const { video } = this;
    this.on("canplay", () => this.jumpToRoomPosition(), true);
    video.preload = "auto";
    video.src = this.url;
    video.load();
    this.play(() => {
      if (this.shouldBePlaying()) return;
      pauseMedia(video);
      this.jumpToRoomPosition();
    });
  }
}

class SafariPath extends NativeFairplayPath {
  private isFirstPlayDone = false;

  override start(): Promise<void> {
    this.video._fpActive = true;
    return super.start();
  }

  protected override detachFairplayElement(): void {
    const { video } = this;
    super.detachFairplayElement();
    video._fpActive = false;
    video.style.removeProperty("opacity");
    this.publish({ isBuffering: false, isPlaying: false });
    try {
      video.webkitSetMediaKeys(null);
    } catch (error) {
      console.warn("[FairPlay] could not clear the media keys:", error);
    }
  }

  protected listen(): void {
    let isFirstCanPlay = true;
    this.on("playing", () => this.onPlaying());
    this.on("canplay", () => {
      this.onCanPlay(isFirstCanPlay);
      isFirstCanPlay = false;
    });
    this.on("error", () => this.onError());
  }

  protected load(): void {
    this.video.src = this.url;
    this.play();
  }

  private onPlaying(): void {
    const isFirstPlay = !this.isFirstPlayDone;
    this.isFirstPlayDone = true;
    if (isFirstPlay && this.jumpToRoomPosition()) {
      pauseMedia(this.video);
      this.followRoomAfterSeek();
      return;
    }
    const isPlaying = !isFirstPlay || this.shouldBePlaying();
    this.publish({ isBuffering: false, isPlaying });
    this.show();
    if (!isPlaying) pauseMedia(this.video);
  }

  private onCanPlay(isFirst: boolean): void {
    const { video } = this;
    // Safari opens a file that still grows at its live edge, which nobody is meant to see yet.
    if (isFirst && video.duration === Number.POSITIVE_INFINITY && this.jumpToRoomPosition()) {
      video.style.opacity = "0";
      this.publish({ isBuffering: true });
      this.followRoomAfterSeek();
    } else if (video.paused && this.shouldBePlaying()) {
      this.play();
    } else if (video.paused) {
      this.publish({ isBuffering: false });
      this.show();
    }
  }

  private followRoomAfterSeek(): void {
    const { video } = this;
    const onSeeked = () => {
      const isBuffering = video.readyState < ReadyState.FUTURE_DATA;
      if (isBuffering) this.on("canplay", () => this.publish({ isBuffering: false }), true);
      video.style.removeProperty("opacity");
      this.publish({ isBuffering, isPlaying: this.shouldBePlaying() });
      this.show();
      if (this.shouldBePlaying()) this.play();
      else pauseMedia(video);
    };
    this.on("seeked", onSeeked, true);
  }

  private onError(): void {
    const { video, url } = this;
    const { currentTime } = video;
    this.recover(() => {
      this.isFirstPlayDone = false;
      video.src = url;
      const restorePosition = () => {
        video.currentTime = currentTime;
      };
      if (currentTime > MIN_RESTORED_POSITION_SECONDS) this.on("canplay", restorePosition, true);
      if (this.shouldBePlaying()) this.play();
    });
  }
}
