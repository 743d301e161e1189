import { pageVisibility } from "../../platform/pageVisibility";
import { ReadyState } from "../sync/bufferedRanges";

const POLL_INTERVAL_MS = 250;
const STALLED_AFTER_MS = 800;
const LEAST_PROGRESS_SECONDS = 0.02;
/** A longer way back is a seek, which counts as progress. */
const SEEK_BACK_SECONDS = 0.5;

interface FrameStallDeps {
  shouldBePlaying(): boolean;
  /** The element reports its buffering itself. */
  isExempt(): boolean;
  onChange(): void;
}

/** Notices when an element that has a picture stands still although its room plays. */
export class FrameStallWatch {
  isStalled = false;
  private timer: ReturnType<typeof setInterval> | undefined;
  private progressAt = 0;
  private lastTime: number | undefined;
  /** The film rests at its end. */
  private endHandled = false;

  constructor(
    private readonly element: HTMLMediaElement,
    private readonly deps: FrameStallDeps,
  ) {}

  /** To be called once the element has a picture. */
  start(): void {
    if (this.timer !== undefined) return;
    this.progressAt = performance.now();
    this.timer = setInterval(() => this.poll(), POLL_INTERVAL_MS);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.lastTime = undefined;
    this.endHandled = false;
    this.report(false);
  }

  /** Whether the file has ended on this element: it rests there, and needs no `ended` event to do so. */
  noteEnd(hasEnded: boolean): void {
    this.endHandled = hasEnded;
    if (hasEnded) this.report(false);
  }

  private poll(): void {
    const { element, deps } = this;
    if (deps.isExempt()) {
      this.report(false);
      return;
    }
    const now = performance.now();
    const { currentTime, ended, paused, readyState } = element;
    const advance = this.lastTime === undefined ? Number.POSITIVE_INFINITY : currentTime - this.lastTime;
    const hasProgressed = advance > LEAST_PROGRESS_SECONDS || advance < -SEEK_BACK_SECONDS;
    this.lastTime = currentTime;
    if (hasProgressed) this.endHandled = false;
    const shouldAdvance = deps.shouldBePlaying() && !this.endHandled && !pageVisibility.isPageInactive(now);
    if (hasProgressed || !shouldAdvance) this.progressAt = now;
    const rests = ended || (paused && readyState >= ReadyState.CURRENT_DATA);
    this.report(!rests && now - this.progressAt > STALLED_AFTER_MS);
  }

  private report(isStalled: boolean): void {
    if (isStalled === this.isStalled) return;
    this.isStalled = isStalled;
    this.deps.onChange();
  }
}
