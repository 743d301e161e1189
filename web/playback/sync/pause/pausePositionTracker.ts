import { listen } from "../../../lib/listen";
import { isFiniteNumber } from "../../../lib/numbers";
import { DEFAULT_FRAME_DURATION } from "../frameMath";
import { isOwnSeekInFlight } from "../ownSeek";
import { declaredFrameRate } from "../timeMapping";

const SHORTEST_FRAME_SECONDS = 1 / 240;
const LONGEST_FRAME_SECONDS = 1 / 10;
const DURATIONS_KEPT = 8;
/** A presented frame further than this from the element's time is left over from before a seek. */
const TRUSTED_DISTANCE_SECONDS = 0.5;
/** Frames that arrive later than this after the snap cover was armed are hidden behind it. */
const COVER_GRACE_MS = 40;

export interface PauseFrameFacts {
  frameDuration?: number;
  /** The element stopped by itself, so its time says little about the frame that it shows. */
  pausedInPlace?: boolean;
}

interface PresentedFrameSample {
  mediaTime: number;
  /** Monotonic milliseconds. */
  displayAt: number;
  presentedFrames: number | null;
}

const isFrameDuration = (seconds: unknown): seconds is number =>
  isFiniteNumber(seconds) && seconds >= SHORTEST_FRAME_SECONDS && seconds <= LONGEST_FRAME_SECONDS;

export const frameDurationOr = (seconds: number | null | undefined): number =>
  isFrameDuration(seconds) ? seconds : DEFAULT_FRAME_DURATION;

/** Whether a paused element must be moved onto the room's pause position. */
export function isPausedOffAnchor(
  facts: PauseFrameFacts & { elementTime: number; anchorTime: number },
): boolean {
  const { pausedInPlace, elementTime, anchorTime, frameDuration } = facts;
  return pausedInPlace || Math.abs(elementTime - anchorTime) > frameDurationOr(frameDuration) / 4;
}

/**
 * Knows which frame an element had on screen at a given instant. The element's own time runs ahead of the
 * screen, so a pause is reported at the middle of that frame instead. Positions are element time.
 */
export class PausePositionTracker {
  private element: HTMLVideoElement | null = null;
  private last: PresentedFrameSample | null = null;
  private prev: PresentedFrameSample | null = null;
  /** A ring of frame durations; unused slots are infinite. */
  private readonly deltas = new Float64Array(DURATIONS_KEPT).fill(Number.POSITIVE_INFINITY);
  private deltaHead = 0;
  private inPlace = false;
  private press: { at: number; position: number } | null = null;
  private heldPressAt: number | null = null;
  private heldCoveredAt: number | null = null;

  /** Returns the detach function. */
  attach(element: HTMLVideoElement): () => void {
    this.element = element;
    const onFrame: VideoFrameRequestCallback = (now, frame) => {
      const displayAt = frame.expectedDisplayTime ?? frame.presentationTime ?? now;
      this.noteFrame(frame.mediaTime, displayAt, frame.presentedFrames, performance.now());
      request = element.requestVideoFrameCallback(onFrame);
    };
    let request = element.requestVideoFrameCallback?.(onFrame);
    const stopListening = listen(element, {
      pause: () => {
        this.inPlace = true;
      },
      play: () => this.leavePause(),
      seeking: () => {
        if (isOwnSeekInFlight(element)) return;
        this.leavePause();
        this.resetFrames();
      },
      emptied: () => {
        this.inPlace = false;
        this.resetFrames();
        this.deltas.fill(Number.POSITIVE_INFINITY);
      },
    });
    return () => {
      element.cancelVideoFrameCallback?.(request);
      stopListening();
      this.leavePause();
      this.resetFrames();
      this.press = null;
      this.element = null;
    };
  }

  noteFrame(mediaTime: number, displayAt: number, presentedFrames: number | null, now?: number): void {
    if (!Number.isFinite(mediaTime) || !Number.isFinite(displayAt)) return;
    const count = isFiniteNumber(presentedFrames) ? presentedFrames : null;
    const { last } = this;
    if (last) {
      const frames = count !== null && last.presentedFrames !== null ? count - last.presentedFrames : 1;
      const duration = (mediaTime - last.mediaTime) / frames;
      if (frames >= 1 && isFrameDuration(duration)) {
        this.deltas[this.deltaHead] = duration;
        this.deltaHead = (this.deltaHead + 1) % DURATIONS_KEPT;
      }
    }
    // The two samples are reused in turn: this runs for every frame.
    const sample = this.prev ?? { mediaTime, displayAt, presentedFrames: count };
    sample.mediaTime = mediaTime;
    sample.displayAt = displayAt;
    sample.presentedFrames = count;
    this.prev = last;
    this.last = sample;

    // A held element may still present a frame or two, and the user sees the last of them.
    const isCovered = this.heldCoveredAt !== null && (now ?? 0) - this.heldCoveredAt > COVER_GRACE_MS;
    if (this.press?.at === this.heldPressAt && !isCovered) this.press.position = this.middleOf(mediaTime);
  }

  /**
   * The shortest recent duration, since dropped frames only lengthen one. The declared rate bounds it:
   * before anything has played there is no sample, and a busy machine may drop every second frame.
   */
  frameDuration(): number {
    const fps = this.element && declaredFrameRate(this.element);
    return frameDurationOr(Math.min(...this.deltas, fps ? 1 / fps : Number.POSITIVE_INFINITY));
  }

  pausedInPlace(): boolean {
    return this.inPlace;
  }

  presentedMediaTime(instant: number): number | null {
    if (!this.last) return null;
    return (this.last.displayAt > instant && this.prev ? this.prev : this.last).mediaTime;
  }

  pausePositionAt(instant: number, element: HTMLVideoElement): number {
    const presented = element.paused ? null : this.presentedMediaTime(instant);
    return presented !== null && isTrusted(presented, element)
      ? this.middleOf(presented)
      : element.currentTime;
  }

  notePress(stamp: number, element: HTMLVideoElement): void {
    const position = this.pausePositionAt(stamp, element);
    if (Number.isFinite(stamp) && Number.isFinite(position)) this.press = { at: stamp, position };
  }

  /** The element was paused on pointer-down. `coveredAt` is when the snap cover was armed, if it was. */
  noteHeldPress(stamp: number, element: HTMLVideoElement, { coveredAt }: { coveredAt: number | null }): void {
    if (this.press?.at !== stamp || !this.last || !isTrusted(this.last.mediaTime, element)) return;
    this.press.position = this.middleOf(this.last.mediaTime);
    this.heldPressAt = stamp;
    this.heldCoveredAt = coveredAt;
  }

  /** The position of the press with this stamp. A press that is still held counts however old it is. */
  pressPosition(stamp: number | null): number | null {
    return this.press?.at === (stamp ?? this.heldPressAt) ? this.press.position : null;
  }

  resetFrames(): void {
    this.last = null;
    this.prev = null;
  }

  private leavePause(): void {
    this.inPlace = false;
    this.heldPressAt = null;
  }

  private middleOf(mediaTime: number): number {
    return mediaTime + this.frameDuration() / 2;
  }
}

const isTrusted = (mediaTime: number, element: HTMLVideoElement) =>
  Math.abs(mediaTime - element.currentTime) <= TRUSTED_DISTANCE_SECONDS;
