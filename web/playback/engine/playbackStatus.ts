import type { PlaybackRecord } from "../../realtime/events/playback";
import { sharedStore } from "../../stores/sharedStore";
import { damDisplayTimeAtom, damPlaybackStateAtom } from "../sync/playbackState";
import type { PlaybackEngineView } from "./reducer/engineState";

/** Most seeks and stalls are over sooner, and should not flash a spinner or disable the buttons. */
const DEBOUNCE_MS = 350;

export interface PlaybackStatus {
  view: PlaybackEngineView;
  /** The element seeks or reloads its source. While paused, it fires no `waiting` event for either. */
  elementLoading: boolean;
  /** The picture stands still although the room plays. */
  framesStalled: boolean;
  needsGesture: boolean;
  isNativeHls: boolean;
  playerAssetId: string | undefined;
  displayTime: number;
  servedDuration: number | undefined;
  record: PlaybackRecord | null;
}

/** Writes a buffered file's state into the atoms that the stage and the controls read. */
export class PlaybackStatusPublisher {
  private readonly buffering = new DelayedFlag(() => this.publish());
  private readonly controlsDisabled = new DelayedFlag(() => this.publish());
  private isSeekLoading = false;

  constructor(
    private readonly roomId: string,
    private readonly read: () => PlaybackStatus,
  ) {}

  publish(): void {
    const { roomId } = this;
    const status = this.read();
    const { view, elementLoading, isNativeHls, displayTime, servedDuration, record } = status;
    this.debounce(view, elementLoading);
    const held = sharedStore.get(damPlaybackStateAtom);
    const common = {
      roomId,
      isLooping: view.loop,
      isSeeking: view.seeking,
      framesStalled: status.framesStalled,
      playerAssetId: status.playerAssetId,
      recordState: record?.state,
      record: record ?? undefined,
    };

    // The native FairPlay path writes the time, and whether it plays or buffers, by itself.
    const next = isNativeHls
      ? {
          isSeekLoading: false,
          controlsDisabled: false,
          ingestPending: false,
          ...held,
          ...common,
          isPlaying: Boolean(held?.isPlaying) && view.displayIntentPlay,
          isBuffering: !held || held.isBuffering || (view.displayIntentPlay && !held.isPlaying),
        }
      : {
          ...common,
          isPlaying: view.displayIntentPlay,
          needsGesture: status.needsGesture && view.displayIntentPlay,
          isBuffering: this.buffering.value,
          isSeekLoading: this.isSeekLoading,
          controlsDisabled: this.controlsDisabled.value,
          ingestPending: view.ingestWait,
          servedDuration,
        };
    const isSame =
      held && Object.entries(next).every(([name, value]) => held[name as keyof typeof held] === value);
    if (!isSame) sharedStore.set(damPlaybackStateAtom, next);
    if (!isNativeHls)
      sharedStore.set(damDisplayTimeAtom, Math.min(displayTime, servedDuration ?? displayTime));
  }

  dispose(): void {
    this.buffering.set(false, 0);
    this.controlsDisabled.set(false, 0);
    sharedStore.set(damPlaybackStateAtom, null);
    sharedStore.set(damDisplayTimeAtom, 0);
  }

  private debounce(view: PlaybackEngineView, elementLoading: boolean): void {
    const isBuffering = view.isBuffering || elementLoading;
    this.buffering.set(isBuffering, isBuffering ? DEBOUNCE_MS : 0);
    this.isSeekLoading = isBuffering && (this.isSeekLoading || view.seeking);
    this.controlsDisabled.set(view.controlsDisabled, view.controlsDisabled ? DEBOUNCE_MS : 0);
  }
}

/** A flag that takes a value only after it has been asked for without interruption for a while. */
class DelayedFlag {
  value = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly onDelayedChange: () => void) {}

  set(value: boolean, delayMs: number): void {
    if (value !== this.value && delayMs > 0) {
      this.timer ??= setTimeout(() => {
        this.set(value, 0);
        this.onDelayedChange();
      }, delayMs);
      return;
    }
    clearTimeout(this.timer);
    this.timer = undefined;
    this.value = value;
  }
}
