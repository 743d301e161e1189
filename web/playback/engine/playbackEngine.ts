import { listen } from "../../lib/listen";
import { isPositiveNumber } from "../../lib/numbers";
import { isWebKitNotChrome } from "../../platform/platform";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { isPlayRefusal } from "../../stores/viewerSound";
import { DamType, PlaybackMode } from "../../stores/vocabulary";
import { isDrivenByNativeFairplay } from "../player/fairplay/webkitElement";
import { lacksSource, lastBufferedEnd, ReadyState } from "../sync/bufferedRanges";
import type { DAMClient } from "../sync/damClient";
import { clampBeforeEnd, frameCenterFromTime, frameDurationFromFps } from "../sync/frameMath";
import type { PlaybackControls } from "../sync/playbackState";
import {
  createHlsLibraryAdapter,
  createNativeHlsAdapter,
  type PlayerAdapter,
  type PlayerEvent,
} from "../sync/playerAdapter";
import { isPausedBySystem, pauseMedia, resumeMedia, watchSystemPauses } from "../sync/systemPause";
import {
  assetToElementTime,
  declaredFrameRate,
  elementDurationInAssetTime,
  elementToAssetTime,
  getMediaOffset,
} from "../sync/timeMapping";
import { createDriftCorrector, type DriftCorrector } from "./drift/driftCorrector";
import { nearAvailableEnd, UPLOAD_LAG_SECONDS } from "./drift/driftRules";
import { EngineLoop } from "./engineLoop";
import { filePositionOf } from "./positions";
import {
  type ControlEffect,
  type EngineSeek,
  type PlaybackEngineCommand,
  type PlaybackEngineEffect,
  type PlaybackEngineState,
  playbackPipeFor,
} from "./reducer/engineState";
import { isWaitingSeek } from "./reducer/seekLifecycle";

const SEEK_FALLBACK_MS = 800;
const SEEK_THROTTLE_MS = 200;
const WAIT_DEADLINE_MS = 15_000;
const ENCRYPTED_END_SECONDS = { playlist: 0.5, file: 1 };

export type FileController = Required<PlaybackControls>;

export interface PlaybackEngineDeps {
  /** The element plays HLS by itself, without hls.js. */
  isNativeHls(): boolean;
  /** Takes element time. */
  startLoad(position: number): void;
  recordControl(effect: ControlEffect): void;
  record(): PlaybackRecord | null;
  /** How long to rest before the next round of a loop. */
  roundRestMs(): number;
  /** The element time to pause on. */
  pausePosition(): number;
  holdDriftCorrection(): boolean;
  onNeedsGestureChange(): void;
}

/** Binds the playback reducer to one element: runs its effects, and turns element events into commands. */
export class PlaybackEngine {
  private readonly loop: EngineLoop;
  private readonly player: PlayerAdapter;
  private readonly driftCorrector: DriftCorrector;
  private readonly throttle = new SeekThrottle((position) => this.setElementTime(position));
  private readonly stops: (() => void)[];
  private fallbackTimer: ReturnType<typeof setTimeout> | undefined;
  private roundTimer: ReturnType<typeof setTimeout> | undefined;
  private deadline: { seek: EngineSeek; timer?: ReturnType<typeof setTimeout> } | undefined;
  private readonly eventHolds = new Set<object>();
  private isPlayPending = false;
  /** The browser plays nothing before the viewer's next gesture, as in iOS's Low Power Mode. */
  needsGesture = false;
  private isDisposed = false;

  constructor(
    private readonly element: HTMLVideoElement,
    private readonly client: DAMClient,
    private readonly deps: PlaybackEngineDeps,
  ) {
    this.loop = new EngineLoop(playbackPipeFor(client).pipe, (effect) => this.runPlaybackEffect(effect));
    this.loop.subscribe(() => {
      this.armDeadline();
      this.enforceIntent();
    });
    // Before the player's own listeners, which may play on at once.
    const stopWatching = watchSystemPauses(element);
    this.player = deps.isNativeHls() ? createNativeHlsAdapter(element) : createHlsLibraryAdapter(element);
    this.player.subscribe((event) => this.onPlayerEvent(event));
    this.driftCorrector = createDriftCorrector(element, {
      canRate: () => !deps.isNativeHls(),
      rateCostlyEngine: isWebKitNotChrome,
      hold: deps.holdDriftCorrection,
    });
    const stopListening = listen(element, {
      emptied: () => {
        if (lacksSource(element)) this.dispatch({ t: "elementBuffering", on: false });
      },
      mediaoffsetchange: (event) => {
        // Keeps the same file position on screen.
        const { previous } = (event as CustomEvent<{ previous: number }>).detail;
        element.currentTime = Math.max(0, element.currentTime + getMediaOffset(element) - previous);
      },
    });
    this.stops = [stopWatching, stopListening];
  }

  get state(): PlaybackEngineState {
    return this.loop.state;
  }

  readonly controller: FileController = {
    play: () => this.dispatch({ t: "play" }),
    pause: () => {
      // A seek that is still throttled has not reached the element, but it is where the user is.
      const at = this.throttle.flush() ?? elementToAssetTime(this.element, this.deps.pausePosition());
      this.dispatch({ t: "pause", at });
    },
    seek: (position) => this.dispatch({ t: "seek", to: this.snapToFrame(position) }),
    forward: (position) => this.step("forward", position),
    previous: (position) => this.step("previous", position),
    loop: (on) => {
      this.dispatch({ t: "loop", on });
      this.client.updateStream({ isLooping: on });
    },
    pressHold: () => {
      const { intent, seek, pressHold, awaitsRound } = this.state;
      const isStill = this.element.paused && !awaitsRound;
      if (isStill || !intent.play || seek.kind !== "none" || pressHold) return false;
      this.pauseElement("playback-pausing-press");
      this.dispatch({ t: "pressHold" });
      return true;
    },
    pressRelease: () => this.dispatch({ t: "pressRelease" }),
  };

  dispatch(command: PlaybackEngineCommand): void {
    if (!this.isDisposed) this.loop.dispatch(command);
  }

  /** The listener runs after each change, once its effects have run. Returns the unsubscribe function. */
  subscribe(listener: () => void): () => void {
    return this.loop.subscribe(listener);
  }

  /** Until the returned function is called, the element's play and pause events are not taken for the viewer's. */
  ignoreElementEvents(): () => void {
    const hold = {};
    this.eventHolds.add(hold);
    return () => void this.eventHolds.delete(hold);
  }

  /** Sends the element to a file time at once, without opening a seek. */
  seekElement(position: number): void {
    this.throttle.cancel();
    this.setElementTime(position);
  }

  onFragBuffered(): void {
    const { seek } = this.state;
    if (seek.kind === "in-flight") this.dispatch({ t: "seekResolved", at: seek.target });
  }

  onLevelLoaded({ elementDuration, live }: { elementDuration: number; live: boolean }): void {
    const { drmConfig, damType } = this.client.getDAMStreamData();
    const encrypted = drmConfig !== undefined && damType !== DamType.MEDIAPACKAGE;
    this.takeMedia({ elementDuration, live, encrypted, sealed: !live });
  }

  /** Native HLS reports no playlists, so there the record has to say when the file is complete. */
  recheckSeal(): void {
    if (this.deps.isNativeHls()) this.reportMedia();
  }

  dispose(): void {
    this.isDisposed = true;
    clearTimeout(this.fallbackTimer);
    clearTimeout(this.roundTimer);
    clearTimeout(this.deadline?.timer);
    this.throttle.cancel();
    this.player.dispose();
    this.driftCorrector.dispose();
    for (const stop of this.stops) stop();
  }

  private step(t: "forward" | "previous", position: number | undefined): void {
    this.dispatch({ t, to: position === undefined ? undefined : this.snapToFrame(position) });
  }

  /** Browsers round differently at a frame's boundary, but agree on its middle. */
  private snapToFrame(position: number): number {
    const fps = declaredFrameRate(this.element);
    const inFile = clampBeforeEnd(position, this.client.getDuration(), frameDurationFromFps(fps));
    return frameCenterFromTime(inFile, fps) ?? position;
  }

  // ---- effects

  private runPlaybackEffect(effect: PlaybackEngineEffect): void {
    const { element, deps } = this;
    switch (effect.e) {
      case "video.play":
        void this.play();
        break;
      case "video.pause":
        this.pauseElement();
        break;
      case "video.seekElement":
        this.seekElement(effect.to);
        break;
      case "video.correctDrift": {
        const record = deps.record();
        this.throttle.cancel();
        this.driftCorrector.correct({
          ...effect,
          to: assetToElementTime(element, effect.to),
          elementTime: assetToElementTime(element, effect.elementTime),
          uploading:
            !record?.sealed && nearAvailableEnd(effect.to, record?.availableUntil, UPLOAD_LAG_SECONDS),
        });
        break;
      }
      case "hls.seek":
        if (this.state.seek.kind === "none") {
          this.seekElement(effect.to);
          this.dispatch({ t: "frame", pts: effect.to });
        } else {
          this.throttle.request(effect.to);
        }
        break;
      case "hls.startLoad":
        if (!this.isScreenshare()) deps.startLoad(assetToElementTime(element, Math.max(0, effect.at)));
        break;
      case "wsControl":
        deps.recordControl(effect);
        break;
      case "arm":
        clearTimeout(this.fallbackTimer);
        this.fallbackTimer = setTimeout(() => {
          const { seek } = this.state;
          if (seek.kind === "in-flight" && seek.issuedAt === effect.issuedAt) this.resolveSeekInPlace();
        }, SEEK_FALLBACK_MS);
        break;
      case "ingestPending":
        // The stage reads the wait from the published state.
        break;
      case "vodTransition":
        this.client.noteComplete();
        break;
      case "awaitRound":
        this.awaitRound();
        break;
      case "forceDecode":
        void this.forceDecode();
        break;
    }
  }

  private setElementTime(position: number): void {
    // A screenshare has no position: its player chooses the live edge.
    if (this.isScreenshare()) return;
    // Otherwise it would play on past the target between landing and being paused.
    if (!this.state.intent.play) this.pauseElement();
    void this.player.seek(assetToElementTime(this.element, Math.max(0, position)));
  }

  /** The event lets the snap cover copy the frame before the element can move off it. */
  private pauseElement(event = "playback-pausing"): void {
    if (this.element.paused) return;
    this.element.dispatchEvent(new Event(event));
    pauseMedia(this.element);
  }

  private awaitRound(): void {
    clearTimeout(this.roundTimer);
    const restMs = this.deps.roundRestMs();
    if (restMs > 0) {
      this.pauseElement();
      this.roundTimer = setTimeout(() => this.dispatch({ t: "round" }), restMs);
    } else {
      this.dispatch({ t: "round" });
    }
  }

  private resolveSeekInPlace(): void {
    this.dispatch({ t: "seekResolved", at: filePositionOf(this.element) });
  }

  private async play(): Promise<void> {
    this.noteRefusal(await resumeMedia(this.element).then(() => false, isPlayRefusal));
  }

  private noteRefusal(needsGesture: boolean): void {
    if (needsGesture === this.needsGesture || this.isDisposed) return;
    this.needsGesture = needsGesture;
    this.deps.onNeedsGestureChange();
  }

  private async forceDecode(): Promise<void> {
    const end = this.ignoreElementEvents();
    await this.player.play();
    if (!this.state.intent.play) pauseMedia(this.element);
    setTimeout(end);
  }

  // ---- element events

  private onPlayerEvent({ type, snapshot }: PlayerEvent): void {
    if (type === "timeupdate") {
      this.dispatch({ t: "frame", pts: elementToAssetTime(this.element, snapshot.currentTime) });
      this.checkEncryptedEnd();
    } else if (type === "durationchange" || type === "progress") {
      this.reportMedia();
    } else if (type === "ended") {
      this.dispatch({ t: "end" });
    }
    if (type === "playing") this.noteRefusal(false);
    // The native FairPlay path plays, pauses and reports buffering by itself.
    if (this.deps.isNativeHls()) return;
    if (type === "play" || type === "pause") {
      // Events are queued: one that the element has already left behind must not undo the newer intent.
      const isCurrent = snapshot.paused === (type === "pause");
      if (isCurrent && this.eventHolds.size === 0) {
        // Nobody can pause a screenshare.
        const isInterruptedShare = this.isScreenshare() && isPausedBySystem(this.element) && !document.hidden;
        // It goes on with its next round: "ended" follows at once.
        const isRoundOver = snapshot.ended && this.state.intent.loop;
        if (isInterruptedShare) void this.play();
        else if (isRoundOver) return;
        else this.dispatch({ t: type === "play" ? "elementPlay" : "elementPause" });
      }
    } else if (type === "waiting") {
      // Without a source nothing would end the wait, and who can't see the film may still control the room.
      if (!lacksSource(this.element)) this.dispatch({ t: "elementBuffering", on: true });
    } else if (
      type === "playing" ||
      type === "canplay" ||
      (type === "seeked" && snapshot.readyState >= ReadyState.FUTURE_DATA)
    ) {
      this.dispatch({ t: "elementBuffering", on: false });
    }
  }

  private reportMedia(): void {
    const elementDuration = elementDurationInAssetTime(this.element);
    const isComplete = Number.isFinite(elementDuration);
    // A directly played file has no playlist that could say that it is complete.
    const isDirect = this.client.getDAMStreamData().mode === PlaybackMode.DIRECT;
    this.takeMedia({
      ...(isComplete && { elementDuration }),
      ...((isDirect || this.deps.isNativeHls()) && {
        live: !isComplete,
        sealed: isComplete && (isDirect || this.deps.record()?.sealed === true),
      }),
    });
  }

  private takeMedia(facts: Omit<Extract<PlaybackEngineCommand, { t: "media" }>, "t" | "duration">): void {
    this.dispatch({ t: "media", duration: this.client.getDuration(), ...facts });
  }

  /** The encrypted playlist of a finished upload may lack its end tag, and then the element never ends. */
  private checkEncryptedEnd(): void {
    const { element, state } = this;
    const { currentTime, duration } = element;
    if (state.mode.pipe !== "dam-s3-progressive" || !this.client.getDAMStreamData().drmConfig) return;
    const fileDuration = this.client.getDuration();
    const atEnd =
      !element.paused &&
      !element.ended &&
      state.media.live &&
      isPositiveNumber(duration) &&
      currentTime >= duration - ENCRYPTED_END_SECONDS.playlist &&
      (lastBufferedEnd(element) ?? 0) <= currentTime + ENCRYPTED_END_SECONDS.playlist &&
      this.deps.record()?.sealed === true &&
      fileDuration > 0 &&
      filePositionOf(element) >= fileDuration - ENCRYPTED_END_SECONDS.file;
    if (atEnd) this.dispatch({ t: "end" });
  }

  // ---- after each change

  private armDeadline(): void {
    const { seek } = this.state;
    if (seek === this.deadline?.seek) return;
    clearTimeout(this.deadline?.timer);
    this.deadline = { seek };
    if (isWaitingSeek(seek)) {
      this.deadline.timer = setTimeout(() => this.dispatch({ t: "waitDeadline" }), WAIT_DEADLINE_MS);
    }
  }

  /** A reload of the source pauses the element without an event, and a browser may refuse to start it. */
  private enforceIntent(): void {
    const { element } = this;
    const { intent, seek, elementBuffering, pressHold, awaitsRound } = this.state;
    const isDrivenByFairplay = this.deps.isNativeHls() && isDrivenByNativeFairplay(element);
    const isBusy = seek.kind !== "none" || elementBuffering || pressHold || awaitsRound;
    if (isDrivenByFairplay || isBusy || this.isPlayPending) return;
    if (!intent.play) {
      if (this.eventHolds.size === 0) this.pauseElement();
      return;
    }
    // The last time update comes before the pause event of the end, and playing then would start over.
    if (!element.paused || element.ended) return;
    const attempt = this.play();
    // During a phone call the element stays paused, and the browser may never answer.
    this.isPlayPending = !element.paused;
    void attempt.then(() => {
      this.isPlayPending = false;
      if (!this.state.intent.play && !this.isDisposed) this.enforceIntent();
    });
  }

  private isScreenshare(): boolean {
    return this.client.getDAMStreamData().damType === DamType.MEDIAMTX;
  }
}

/** Lets one seek through per interval; of those in between, the last one wins. */
class SeekThrottle {
  private lastRunAt = Number.NEGATIVE_INFINITY;
  private waiting: number | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly run: (position: number) => void) {}

  request(position: number): void {
    this.cancel();
    this.waiting = position;
    const waitMs = this.lastRunAt + SEEK_THROTTLE_MS - performance.now();
    if (waitMs > 0) this.timer = setTimeout(() => this.flush(), waitMs);
    else this.flush();
  }

  /** Runs the waiting seek now and returns its target; null when none waits. */
  flush(): number | null {
    const position = this.waiting;
    if (position === null) return null;
    this.cancel();
    this.lastRunAt = performance.now();
    this.run(position);
    return position;
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.waiting = null;
  }
}
