import type { EnginePlayback } from "../../../../src/shared/streamingStatus";
import { isSameStorageKey } from "../../../lib/fileNames";
import { listen } from "../../../lib/listen";
import { isBufferedAt, ReadyState } from "../../../playback/sync/bufferedRanges";
import { frameCenterAfter } from "../../../playback/sync/frameMath";
import { assetToElementTime, elementToAssetTime } from "../../../playback/sync/timeMapping";
import { type ProgressiveSeek, SeekSupersededError } from "../../../stores/progressiveSeek";
import { sharedStore } from "../../../stores/sharedStore";
import { onUploadComplete } from "../../../stores/uploadComplete";
import { PAUSE_PREVIEW_EVENT } from "../../../streaming/pipelines/bufferedPipeline";
import { isModeSwitchInProgress, setModeSwitchInProgress } from "../../../streaming/store/streamingGuards";
import { playbackStateAtom } from "../../../streaming/store/streamingState";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import type { HlsPreviewPlayer } from "./HlsPreviewPlayer";
import { anchorAssetToLocal, type PreviewSeekAnchor, progressiveDisplayTime } from "./seekAnchor";
import { watchPreviewEnd } from "./watchPreviewEnd";

/** A seek past the loaded part gives up when the duration has not grown for this long. */
const DEFERRED_SEEK_LIMIT_MS = 60_000;
/** Shorter waits of a playing element get no spinner. */
const BUFFERING_DELAY_MS = 300;

/** What the preview's overlay and playbar read. */
export interface PreviewFlags {
  hasPlayableContent: boolean;
  isBuffering: boolean;
  /** The upload was sent to a place that isn't loaded, and hasn't stored that yet. */
  isSeekTransitioning: boolean;
  /** A seek waits for the playlist to reach its target. */
  isSeekDeferred: boolean;
  /** The duration of the complete playlist, in seconds. */
  vodDuration?: number;
}

/** Read at each use, as they change while one file is previewed. */
export interface PreviewContext {
  assetId?: string;
  totalDuration?: number;
  /** Present while this page is still uploading the file. */
  onProgressiveSeek: ProgressiveSeek | null;
}

export interface BufferedPreviewDeps {
  video: HTMLVideoElement;
  player: Pick<HlsPreviewPlayer, "adapter" | "replaceUrl">;
  context(): PreviewContext;
  /** Seconds. */
  frameInterval(): number;
  onFlags(change: Partial<PreviewFlags>): void;
}

interface DeferredSeek {
  time: number;
  /** What the element is to do once it stands there. */
  playing: boolean;
  limit?: ReturnType<typeof setTimeout>;
}

/**
 * The position of one buffered file in the preview: seeks, steps, and the playback state that the playbar and
 * a start read. Times are seconds of the file.
 */
export class BufferedPreview {
  readonly video: HTMLVideoElement;
  private deferred: DeferredSeek | undefined;
  private bufferingTimer: ReturnType<typeof setTimeout> | undefined;
  /** Shifts nothing: the playlist has the file's own times. */
  private anchor: PreviewSeekAnchor | null = null;
  /** What the upload was sent to last. */
  private uploadSeek: ReturnType<ProgressiveSeek> | undefined;
  /** The duration of the complete playlist. */
  vodDuration: number | undefined;
  private readonly stops: (() => void)[];

  constructor(private readonly deps: BufferedPreviewDeps) {
    const { video, player, onFlags } = deps;
    this.video = video;
    // The next time update corrects the state of a window that is in the background.
    const notePlaying = () => {
      if (!document.hidden && document.hasFocus() && !this.deferred) this.write({ isPlaying: !video.paused });
    };
    this.stops = [
      player.adapter.subscribe(
        (event) => {
          if (event.type !== "vod" || event.servedDuration <= 0) return;
          this.vodDuration = event.servedDuration;
          onFlags({ vodDuration: event.servedDuration });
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
      onUploadComplete((assetId) => {
        const isShown = isSameStorageKey(this.deps.context().assetId, assetId);
        if (!isShown || video.readyState < ReadyState.FUTURE_DATA) return;
        onFlags({ hasPlayableContent: true });
        this.endBuffering();
      }),
      watchPreviewEnd(this, player.adapter),
    ];
  }

  /** Where the preview stands, or is going. */
  get displayTime(): number {
    if (this.deferred) return this.deferred.time;
    const time = elementToAssetTime(this.video, this.video.currentTime);
    const { displayTime, clearAnchor } = progressiveDisplayTime(this.anchor, time, this.duration);
    if (clearAnchor) this.anchor = null;
    return displayTime;
  }

  get fullDuration(): number | undefined {
    return this.deps.context().totalDuration;
  }

  /** This page is still uploading the file. */
  get isGrowing(): boolean {
    return this.deps.context().onProgressiveSeek !== null;
  }

  get isPlaying(): boolean {
    return this.deferred?.playing ?? !this.video.paused;
  }

  /** Moves to a time. Of a file that is still being uploaded, that part comes next. */
  seek(time: number, playing = this.isPlaying, failure?: string): void {
    const { onProgressiveSeek, totalDuration = 0 } = this.deps.context();
    this.endDeferredSeek();
    if (onProgressiveSeek) void this.uploadNext(onProgressiveSeek, time, failure);
    const { duration } = this.video;
    if (totalDuration > duration + 1 && time > duration - 0.5) {
      this.deferSeek({ time, playing });
      return;
    }
    if (!isBufferedAt(this.video, time)) this.deps.onFlags({ isBuffering: true });
    this.moveElement(time, playing);
  }

  /** At its end, a file that doesn't loop rests on its first frame. */
  startOver(): void {
    const { loop } = this.video;
    const failure = loop
      ? "[VideoPreview] local loop naturalEnd seek failed:"
      : "[VideoPreview] local no-loop naturalEnd seek failed:";
    this.seek(0, loop, failure);
  }

  /** During a seek, this says what is to follow it. */
  setPlaying(playing: boolean): void {
    if (this.deferred) this.deferred.playing = playing;
    else if (playing) void this.deps.player.adapter.play();
    else this.video.pause();
  }

  /** Rests in the middle of a frame: every viewer's browser shows the same one for that time. */
  pause(frames = 0): void {
    this.setPlaying(false);
    if (this.deferred || !Number.isFinite(this.video.duration)) return;
    const fps = 1 / this.deps.frameInterval();
    this.moveElement(frameCenterAfter(this.displayTime, frames, fps, this.duration), false);
  }

  setLoop(isLooping: boolean): void {
    this.video.loop = isLooping;
    this.write({ isLooping });
  }

  /** The file is complete, and its playlist has another URL. */
  replaceUrl(url: string): void {
    this.deps.player.replaceUrl(url);
  }

  dispose(): void {
    this.endDeferredSeek();
    clearTimeout(this.bufferingTimer);
    for (const stop of this.stops) stop();
  }

  private moveElement(time: number, playing: boolean): void {
    this.anchor = { seekTime: time, videoTimeAtResolve: time };
    this.video.currentTime = assetToElementTime(this.video, anchorAssetToLocal(this.anchor, time));
    this.setPlaying(playing);
    this.write({ currentTime: time, isPlaying: playing });
  }

  private get duration(): number {
    return this.deps.context().totalDuration || this.video.duration || 0;
  }

  private write(change: EnginePlayback): void {
    streamingStoreActions.setPlaybackState({ ...sharedStore.get(playbackStateAtom), ...change });
  }

  private writePosition(): void {
    if (this.deferred || isModeSwitchInProgress()) return;
    const { video, duration, displayTime: currentTime } = this;
    this.write({ currentTime, duration, isPlaying: !video.paused, isLooping: video.loop });
  }

  private onLoadedData(): void {
    this.deps.onFlags({ hasPlayableContent: true });
    if (!isModeSwitchInProgress()) return;
    // The same file has just come from real-time delivery, and keeps its position.
    this.video.currentTime = assetToElementTime(
      this.video,
      sharedStore.get(playbackStateAtom)?.currentTime ?? 0,
    );
    setModeSwitchInProgress(false);
  }

  /** That part of the file comes next. */
  private async uploadNext(
    onProgressiveSeek: ProgressiveSeek,
    time: number,
    failure = "[VideoPreview] local progressive seek failed:",
  ): Promise<void> {
    const seek = onProgressiveSeek(time);
    this.uploadSeek = seek;
    this.deps.onFlags({ isSeekTransitioning: !isBufferedAt(this.video, time) });
    try {
      await seek;
    } catch (error) {
      if (!(error instanceof SeekSupersededError)) console.warn(failure, error);
    }
    // A newer seek of the preview ends the wait itself. One of the room does not.
    if (this.uploadSeek === seek) this.deps.onFlags({ isSeekTransitioning: false });
  }

  private endBuffering(): void {
    clearTimeout(this.bufferingTimer);
    // The upload confirms a seek only some segments after the one that is shown by now.
    this.deps.onFlags({ isBuffering: false, isSeekTransitioning: false });
  }

  private deferSeek(target: DeferredSeek): void {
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
