import type { EnginePlayback } from "../../../../src/shared/streamingStatus";
import { listen } from "../../../lib/listen";
import { isBufferedAt } from "../../../playback/sync/bufferedRanges";
import { frameCenterAfter } from "../../../playback/sync/frameMath";
import { assetToElementTime, elementToAssetTime } from "../../../playback/sync/timeMapping";
import { type ProgressiveSeek, SeekSupersededError } from "../../../stores/progressiveSeek";
import { sharedStore } from "../../../stores/sharedStore";
import { onUploadComplete } from "../../../stores/uploadComplete";
import { PAUSE_PREVIEW_EVENT } from "../../../streaming/pipelines/bufferedPipeline";
import { isModeSwitchInProgress, setModeSwitchInProgress } from "../../../streaming/store/streamingGuards";
import { playbackStateAtom } from "../../../streaming/store/streamingState";
import type { HlsPreviewPlayer } from "./HlsPreviewPlayer";
import {
  anchorAssetToLocal,
  anchorLocalToAsset,
  type PreviewSeekAnchor,
  progressiveDisplayTime,
} from "./seekAnchor";
import { watchPreviewEnd } from "./watchPreviewEnd";

/** A seek past the loaded part gives up when the duration has not grown for this long. */
const DEFERRED_SEEK_LIMIT_MS = 60_000;
/** Shorter waits of a playing element get no spinner. */
const BUFFERING_DELAY_MS = 300;

/** What the preview's overlay and playbar read. */
export interface PreviewFlags {
  hasPlayableContent: boolean;
  isBuffering: boolean;
  /** From the start of a seek through the segmenter until the player stands there. */
  isSeekTransitioning: boolean;
  /** A seek waits for the playlist to reach its target. */
  isSeekDeferred: boolean;
  /** The duration of the complete playlist, in seconds. */
  vodDuration?: number;
}

/** Read at each use, as they change while one file is previewed. */
export interface PreviewContext {
  totalDuration?: number;
  /** Present while this page is still uploading the file. */
  segmenter: ProgressiveSeek | null;
  isPresenting: boolean;
}

export interface BufferedPreviewDeps {
  video: HTMLVideoElement;
  player: Pick<HlsPreviewPlayer, "adapter" | "isRecreating" | "recreateHls" | "replaceUrl">;
  assetId: string;
  context(): PreviewContext;
  /** Seconds. */
  frameInterval(): number;
  onFlags(change: Partial<PreviewFlags>): void;
}

/** A move that needs a new player. A newer one replaces it. */
interface Transition {
  time: number;
  /** What the element is to do once it stands there. */
  playing: boolean;
}

/**
 * The position of one buffered file in the preview: seeks, steps, and the playback state that the playbar and
 * a start read. Times are seconds of the file, unless they are called local.
 */
export class BufferedPreview {
  readonly video: HTMLVideoElement;
  vodDuration: number | undefined;
  /** Told where the start lies in the playlist when a presented upload loops. */
  onRestart: ((localTime: number) => void) | undefined;
  private anchor: PreviewSeekAnchor | null = null;
  private transition: Transition | undefined;
  private deferred: (Transition & { limit?: ReturnType<typeof setTimeout> }) | undefined;
  private bufferingTimer: ReturnType<typeof setTimeout> | undefined;
  private isUploadComplete = false;
  private isFullStreamDue = false;
  private readonly stops: (() => void)[];

  constructor(private readonly deps: BufferedPreviewDeps) {
    const { video, player, onFlags } = deps;
    this.video = video;
    // The next time update corrects the state of a window that is in the background.
    const notePlaying = () => {
      if (!document.hidden && document.hasFocus() && !this.isMoving) this.write({ isPlaying: !video.paused });
    };
    this.stops = [
      watchPreviewEnd(this, player.adapter),
      player.adapter.subscribe(
        (event) => {
          if (event.type !== "vod" || this.vodDuration || !(event.servedDuration > 0)) return;
          this.vodDuration = event.servedDuration;
          onFlags({ vodDuration: this.vodDuration });
        },
        ["vod"],
      ),
      listen(video, {
        timeupdate: () => this.writePosition(),
        play: notePlaying,
        pause: notePlaying,
        loadeddata: () => this.onLoadedData(),
        durationchange: () => {
          if (this.duration) this.write({ duration: this.duration });
          this.retryDeferredSeek(true);
        },
        progress: () => this.retryDeferredSeek(false),
        waiting: () => {
          clearTimeout(this.bufferingTimer);
          this.bufferingTimer = setTimeout(
            () => video.paused || onFlags({ isBuffering: true }),
            BUFFERING_DELAY_MS,
          );
        },
        playing: () => this.endBuffering(),
        seeked: () => video.paused && this.endBuffering(),
      }),
      listen(window, { [PAUSE_PREVIEW_EVENT]: () => this.pause() }),
      onUploadComplete((assetId) => this.onUploadComplete(assetId)),
    ];
  }

  get context(): PreviewContext {
    const context = this.deps.context();
    return this.isUploadComplete || !context.totalDuration ? { ...context, segmenter: null } : context;
  }

  /** Where the preview stands, or is going. */
  get displayTime(): number {
    return (this.transition ?? this.deferred)?.time ?? anchorLocalToAsset(this.anchor, this.localTime);
  }

  get isPlaying(): boolean {
    return (this.transition ?? this.deferred)?.playing ?? !this.video.paused;
  }

  get isSeekTransitioning(): boolean {
    return this.transition !== undefined;
  }

  /** The element's time means nothing at the moment. */
  get isMoving(): boolean {
    return this.isSeekTransitioning || this.deferred !== undefined || this.deps.player.isRecreating;
  }

  /**
   * Moves to a time; in a file that is still being uploaded, through the segmenter. `onLocated` gets the time's
   * place in the playlist once its segments exist.
   */
  async seek(time: number, playing = this.isPlaying, onLocated?: (localTime: number) => void): Promise<void> {
    const { segmenter, totalDuration = 0 } = this.context;
    this.endDeferredSeek();
    if (segmenter) {
      return this.moveWithNewPlayer({ time, playing }, async (isCurrent) => {
        const { localPosition } = await segmenter(time);
        if (isCurrent()) onLocated?.(localPosition);
        return localPosition;
      });
    }
    onLocated?.(time);
    // The new player that is under way would not hear of a move of the element.
    if (this.transition) return this.moveWithNewPlayer({ time, playing }, async () => time);
    const { duration } = this.video;
    if (totalDuration > duration + 1 && time > duration - 0.5) return this.deferSeek({ time, playing });
    if (!isBufferedAt(this.video, time)) this.deps.onFlags({ isBuffering: true });
    this.anchor = null;
    this.moveElement(time, playing);
  }

  /** Moves within what the player holds, without asking the segmenter. */
  moveElement(time: number, playing: boolean): void {
    this.localTime = anchorAssetToLocal(this.anchor, time);
    this.setPlaying(playing);
    this.write({ currentTime: time, isPlaying: playing });
  }

  /** During a seek, this says what is to follow it. */
  setPlaying(playing: boolean): void {
    const move = this.transition ?? this.deferred;
    if (move) move.playing = playing;
    else if (playing) void this.deps.player.adapter.play();
    else this.video.pause();
  }

  /** Rests in the middle of a frame: every viewer's browser shows the same one for that time. */
  pause(frames = 0): void {
    this.setPlaying(false);
    if (this.isMoving || !Number.isFinite(this.video.duration)) return;
    const fps = 1 / this.deps.frameInterval();
    this.moveElement(frameCenterAfter(this.displayTime, frames, fps, this.duration), false);
  }

  setLoop(isLooping: boolean): void {
    this.video.loop = isLooping;
    this.write({ isLooping });
  }

  restart(): void {
    const { isPresenting, segmenter } = this.context;
    void this.seek(0, true, isPresenting && segmenter ? this.onRestart : undefined);
  }

  /** The file is complete, and plays from another URL. */
  replaceUrl(url: string): void {
    this.deps.player.replaceUrl(url);
    if (this.transition) this.isFullStreamDue = true;
    else this.switchToFullStream();
  }

  /** Back to the start, paused: after a presentation, and at the end of a file that is not presented. */
  rewind(): void {
    void this.seek(0, false);
  }

  dispose(): void {
    this.transition = undefined;
    this.endDeferredSeek();
    clearTimeout(this.bufferingTimer);
    for (const stop of this.stops) stop();
  }

  /** The position in the playlist: a channel's media start a little after it. */
  private get localTime(): number {
    return elementToAssetTime(this.video, this.video.currentTime);
  }

  private set localTime(time: number) {
    this.video.currentTime = assetToElementTime(this.video, time);
  }

  private get duration(): number {
    return this.context.totalDuration || this.video.duration || 0;
  }

  private write(change: EnginePlayback): void {
    sharedStore.set(playbackStateAtom, (state) => ({ ...state, ...change }));
  }

  private writePosition(): void {
    if (this.isMoving || isModeSwitchInProgress()) return;
    const { video, duration } = this;
    const { displayTime, clearAnchor } = progressiveDisplayTime(this.anchor, this.localTime, duration);
    if (clearAnchor) this.anchor = null;
    this.write({ currentTime: displayTime, duration, isPlaying: !video.paused, isLooping: video.loop });
  }

  private onLoadedData(): void {
    this.deps.onFlags({ hasPlayableContent: true });
    if (!isModeSwitchInProgress()) return;
    // The same file has just come from real-time delivery, and keeps its position.
    this.localTime = sharedStore.get(playbackStateAtom)?.currentTime ?? 0;
    setModeSwitchInProgress(false);
  }

  private endBuffering(): void {
    clearTimeout(this.bufferingTimer);
    this.deps.onFlags({ isBuffering: false });
  }

  /** `locate` resolves with the local time to start the new player at. */
  private async moveWithNewPlayer(
    transition: Transition,
    locate: (isCurrent: () => boolean) => Promise<number>,
  ): Promise<void> {
    const isCurrent = () => this.transition === transition;
    this.transition = transition;
    this.video.pause();
    this.write({ currentTime: transition.time, isPlaying: false });
    this.deps.onFlags({ isSeekTransitioning: true });
    try {
      const localTime = await locate(isCurrent);
      const isReady = isCurrent() && (await this.deps.player.recreateHls(localTime));
      // Also after a failure: the player goes on trying to load from there.
      if (isCurrent()) this.anchor = { seekTime: transition.time, videoTimeAtResolve: localTime };
      if (isReady && isCurrent()) {
        this.write({ currentTime: transition.time, isPlaying: transition.playing });
        if (transition.playing) void this.deps.player.adapter.play();
      }
    } catch (error) {
      if (!(error instanceof SeekSupersededError))
        console.warn("[VideoPreview] progressive seek failed:", error);
    }
    if (!isCurrent()) return;
    this.transition = undefined;
    this.deps.onFlags({ isSeekTransitioning: false, isBuffering: false });
    if (this.isFullStreamDue) this.switchToFullStream();
  }

  private onUploadComplete(assetId: string): void {
    if (this.isUploadComplete || assetId !== this.deps.assetId) return;
    this.isUploadComplete = true;
    if (this.transition) this.isFullStreamDue = true;
    else this.switchToFullStream();
  }

  private switchToFullStream(): void {
    this.isFullStreamDue = false;
    this.deps.onFlags({ hasPlayableContent: true, isBuffering: false });
    // Without an anchor it has played the full playlist from the start.
    if (this.isPlaying && !this.anchor) return;
    const time = this.displayTime;
    void this.moveWithNewPlayer({ time, playing: this.isPlaying }, async () => time);
  }

  private deferSeek(target: Transition): void {
    this.deferred = target;
    this.video.pause();
    this.write({ currentTime: target.time, isPlaying: false });
    this.deps.onFlags({ isSeekDeferred: true });
    this.retryDeferredSeek(true);
  }

  private retryDeferredSeek(hasGrown: boolean): void {
    const { deferred, video } = this;
    if (!deferred) return;
    if (Number.isFinite(video.duration) && video.duration >= deferred.time + 0.5) {
      this.endDeferredSeek();
      this.moveElement(deferred.time, deferred.playing);
    } else if (hasGrown) {
      clearTimeout(deferred.limit);
      deferred.limit = setTimeout(() => {
        this.endDeferredSeek();
        this.writePosition();
      }, DEFERRED_SEEK_LIMIT_MS);
    }
  }

  private endDeferredSeek(): void {
    if (!this.deferred) return;
    clearTimeout(this.deferred.limit);
    this.deferred = undefined;
    this.deps.onFlags({ isSeekDeferred: false });
  }
}
