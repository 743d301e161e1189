import { listen } from "../../../lib/listen";
import { isPositiveNumber } from "../../../lib/numbers";
import { isAdvancing, ReadyState, seekableEnd } from "../../sync/bufferedRanges";
import { recordCorrection, recordSeekCost } from "../../sync/driftStats";
import { isOwnSeekInFlight } from "../../sync/ownSeek";
import {
  classifyDrift,
  DEAD_BAND_SECONDS,
  type DriftDecision,
  decideDriftCorrection,
  isSeekPreferred,
  nudgeRateFor,
  SEEK_THRESHOLD_SECONDS,
} from "./driftRules";
import { FillingBuffer, isBufferedAhead } from "./fillingBuffer";
import { type LearnedCosts, learnedCostsOf, logDrift, seconds } from "./learnedCosts";
import { RateNudge } from "./rateNudge";

const COOLDOWN_MS = { unresumed: 5000, resumed: 1000 };
const QUIET_MS = { afterResume: 1000, afterLoad: 2000 };
/** After a slow load, another seek would most likely mean another slow load. */
const LOAD_WINDOW_MS = 10_000;
/** WebKit stutters for a while after a play, and again after each seek. */
const PLAY_GRACE_MS = 6000;
const AFTER_SEEK_TOLERANCE_SECONDS = 0.15;
const MISS_LEAD_SECONDS = 0.25;
const END_MARGIN_SECONDS = 0.1;
const RESUMED_PROGRESS_SECONDS = 0.02;
/** A stall after this much play has hit the upload's edge; an earlier one belongs to the seek. */
const PLAYED_ON_SECONDS = 1;
const OWN_TARGET_SECONDS = 0.01;

/** Positions are element time. */
export interface DriftRequest {
  to: number;
  elementTime: number;
  visibility?: boolean;
  /** Playback has just resumed. */
  fromPause?: boolean;
  uploading: boolean;
}

export interface DriftCorrectorDeps {
  canRate(): boolean;
  /** Rate changes and seeks are slow in this browser. */
  rateCostlyEngine(): boolean;
  /** Corrections must wait. */
  hold(): boolean;
}

interface DriftSeek {
  issuedAt: number;
  target: number;
  buffered: boolean;
  /** Neither a loop wrap nor a resync. */
  isPlainDrift: boolean;
  resumedAt: number | null;
}

type DriftSeekDecision = Extract<DriftDecision, { kind: "seek" }>;

export const createDriftCorrector = (element: HTMLMediaElement, deps: DriftCorrectorDeps): DriftCorrector =>
  new DriftCorrector(element, deps);

/**
 * Applies the drift rules to one element: nudges its rate or seeks it ahead, and keeps quiet while the element recovers
 * from a seek or a load. Times are monotonic milliseconds.
 */
export class DriftCorrector {
  private readonly costs: LearnedCosts;
  private readonly nudge: RateNudge;
  private readonly buffer: FillingBuffer;
  private readonly stopListening: () => void;

  private pendingSeek: DriftSeek | null = null;
  private deferred: { run(): void; dueAt?: number; timer?: ReturnType<typeof setTimeout> } | null = null;
  /** An unbuffered seek that somebody else issued during playback. */
  private commandSeek: { at: number; from: number } | null = null;
  private lastSeeking = { at: Number.NEGATIVE_INFINITY, position: 0 };

  /** The element has yet to resume after a seek or a stall. */
  private settling = false;
  private loading: boolean;
  private behindEdge = false;
  private hasEnded = false;
  private quietUntil = 0;
  private quietAfterSeek = false;
  private playGrace = { until: 0, seeks: 0 };
  private loadWindow = { until: 0, loads: 0 };

  constructor(
    private readonly element: HTMLMediaElement,
    private readonly deps: DriftCorrectorDeps,
  ) {
    this.costs = learnedCostsOf(element, deps.rateCostlyEngine());
    this.nudge = new RateNudge(element, this.costs);
    this.buffer = new FillingBuffer(element);
    this.loading = element.readyState < ReadyState.FUTURE_DATA;
    this.stopListening = listen(element, {
      play: () => this.onPlay(),
      pause: () => this.onPause(),
      seeking: () => this.onSeeking(),
      waiting: () => this.onWaiting(),
      timeupdate: () => this.onProgress(),
      ratechange: () => this.nudge.onRateChange(!this.settling && isAdvancing(element)),
      emptied: () => this.onEmptied(),
      ended: () => {
        this.hasEnded = true;
      },
      loadstart: () => {
        this.loading = true;
      },
    });
  }

  seekCost(): number {
    return this.costs.seekCost;
  }

  rateCost(): number {
    return this.costs.rateCost;
  }

  missCost(): number {
    return this.costs.missCost;
  }

  correct(request: DriftRequest): DriftDecision {
    const { element, costs } = this;
    const { elementTime, visibility } = request;
    const now = performance.now();
    this.cancelDeferred();
    this.checkResumed(now);
    const playing = isAdvancing(element);
    const expected = Math.min(request.to, this.latestTarget());
    const decision = decideDriftCorrection({
      elementTime,
      expectedTime: expected,
      playing,
      canRate: this.canRate(),
      visibility,
      seekCost: costs.seekCost,
      seekCostMeasured: costs.isSeekMeasured,
      rateCost: costs.rateCost,
      nudgeRate: this.nudge.rate,
      uploading: request.uploading && this.behindEdge,
    });
    const none = { kind: "none", drift: decision.drift } as const;
    const clamped = { ...request, to: expected };

    if (this.isRecovering(request, now)) return none;
    const isCoolingDown = this.isCoolingDown(now);
    if (isCoolingDown && playing && decision.kind !== "none") {
      this.defer(clamped, now);
      return none;
    }
    if (playing && decision.kind === "seek" && this.isSeekPremature(decision, clamped, now)) return none;
    if (decision.drift <= DEAD_BAND_SECONDS) this.behindEdge = false;
    if (isCoolingDown || decision.kind === "none") {
      this.nudge.endIfConverged(expected - elementTime);
      return none;
    }
    if (decision.kind === "rate") return this.nudge.run(decision.rate, expected, elementTime, now);
    return this.seekUnlessCostly(decision, clamped, now);
  }

  dispose(): void {
    this.cancelDeferred();
    this.nudge.end("dispose");
    this.pendingSeek = null;
    this.stopListening();
  }

  // ---- correcting

  /** The element is left as it is for now, however far off it is. */
  private isRecovering({ fromPause }: DriftRequest, now: number): boolean {
    const { element, deps } = this;
    if (deps.hold()) return true;
    if (this.loading && element.readyState === ReadyState.NOTHING) return true;
    const isStalled = this.settling || (!this.pendingSeek && !isAdvancing(element));
    if (!element.paused && isStalled) return true;
    if (now < this.quietUntil) return true;
    // A start is always a little late; the next periodic check sees how late it really was.
    return fromPause === true && (this.isRateUsable() || deps.rateCostlyEngine());
  }

  /** A seek would stutter, or most likely mean a slow load. */
  private isSeekPremature({ drift, to }: DriftSeekDecision, request: DriftRequest, now: number): boolean {
    if (this.isWithinPlayGrace(drift, now)) return true;
    if (this.quietAfterSeek && drift <= AFTER_SEEK_TOLERANCE_SECONDS) return true;
    const isBuffered = isBufferedAhead(this.element, this.withinFile(to));
    const hasJustLoaded = this.hasJustLoaded(now);
    if ((hasJustLoaded || !isBuffered) && drift <= SEEK_THRESHOLD_SECONDS) return true;
    const isPlainDrift = this.classify(request).kind === "drift";
    return isPlainDrift && hasJustLoaded && !isBuffered && !this.isRateUsable();
  }

  private canRate(): boolean {
    return this.deps.canRate() && (this.nudge.rate !== undefined || this.element.playbackRate === 1);
  }

  private isRateUsable(): boolean {
    return !isSeekPreferred(this.canRate(), this.costs.rateCost);
  }

  private hasJustLoaded(now: number): boolean {
    return now < this.loadWindow.until && this.loadWindow.loads >= 1;
  }

  private classify({ to, elementTime }: DriftRequest) {
    return classifyDrift(to, elementTime, this.element.duration);
  }

  private latestTarget(): number {
    return (seekableEnd(this.element) ?? Number.POSITIVE_INFINITY) - END_MARGIN_SECONDS;
  }

  private withinFile(position: number): number {
    const { duration } = this.element;
    const end = isPositiveNumber(duration) ? duration - END_MARGIN_SECONDS : Number.POSITIVE_INFINITY;
    return Math.max(0, Math.min(position, end));
  }

  private seekUnlessCostly(decision: DriftSeekDecision, request: DriftRequest, now: number): DriftDecision {
    const { element, costs } = this;
    const { drift } = decision;
    const { to: expected, elementTime } = request;
    const classified = this.classify(request);
    const isPlainDrift = classified.kind === "drift";
    let target = this.withinFile(decision.to);

    if (isAdvancing(element) && isPlainDrift) {
      if (this.hasJustLoaded(now) && this.isRateUsable()) {
        const rate = nudgeRateFor(expected - elementTime);
        return this.nudge.run(rate, expected, elementTime, now, " after a load");
      }
      if (!isBufferedAhead(element, target)) {
        const waitMs = this.buffer.waitMs(target, now);
        if (waitMs !== null) {
          this.defer(request, now, now + waitMs);
          logDrift(`${seconds(drift)}: waiting ${Math.round(waitMs)} ms for the buffer`);
          return { kind: "none", drift };
        }
        // Aim at where the room will be once the load is done.
        const ahead = Math.min(expected + costs.missCost + MISS_LEAD_SECONDS, this.latestTarget());
        if (costs.isMissMeasured) target = Math.max(target, this.withinFile(ahead));
        this.buffer.forget();
        this.loadWindow = { until: now + LOAD_WINDOW_MS, loads: this.loadWindow.loads + 1 };
      }
    }

    const buffered = isBufferedAhead(element, target);
    this.nudge.end("seek");
    this.pendingSeek = { issuedAt: now, target, buffered, isPlainDrift, resumedAt: null };
    element.currentTime = target;
    recordCorrection(element, "seek", classified.drift, buffered, classified.kind);
    logDrift(`${seconds(drift)} → seek ${target.toFixed(3)} (ahead ${seconds(target - expected)})`);
    return decision;
  }

  /** Counts the seek when the grace does not cover it. */
  private isWithinPlayGrace(drift: number, now: number): boolean {
    const { playGrace, costs } = this;
    if (now >= playGrace.until) return false;
    const tolerated =
      playGrace.seeks === 0 ? Math.min(costs.seekCost, SEEK_THRESHOLD_SECONDS) : costs.seekCost;
    if (drift > tolerated) playGrace.seeks += 1;
    return drift <= tolerated;
  }

  // ---- cooldown and deferral

  private cooldownEnd(): number {
    if (!this.pendingSeek) return 0;
    const { issuedAt, resumedAt } = this.pendingSeek;
    return resumedAt === null ? issuedAt + COOLDOWN_MS.unresumed : resumedAt + COOLDOWN_MS.resumed;
  }

  private isCoolingDown(now: number): boolean {
    if (now >= this.cooldownEnd()) this.pendingSeek = null;
    return this.pendingSeek !== null;
  }

  /** Without `dueAt`, until the cooldown ends. */
  private defer({ to, visibility, uploading }: DriftRequest, now: number, dueAt?: number): void {
    const run = () => {
      this.deferred = null;
      if (this.element.paused) return;
      const waited = (performance.now() - now) / 1000;
      this.correct({ to: to + waited, elementTime: this.element.currentTime, visibility, uploading });
    };
    this.deferred = { run, dueAt };
    this.scheduleDeferred(now);
  }

  private scheduleDeferred(now: number): void {
    const { deferred } = this;
    if (!deferred) return;
    clearTimeout(deferred.timer);
    deferred.timer = setTimeout(deferred.run, Math.ceil((deferred.dueAt ?? this.cooldownEnd()) - now));
  }

  private cancelDeferred(): void {
    clearTimeout(this.deferred?.timer);
    this.deferred = null;
  }

  // ---- element events

  private onProgress(): void {
    const now = performance.now();
    this.checkResumed(now);
    this.measureSeek(now);
    this.nudge.onProgress(now, this.lastSeeking.at);
  }

  private checkResumed(now: number): void {
    const { element } = this;
    if (!isAdvancing(element)) return;
    if (this.loading) this.quietUntil = Math.max(this.quietUntil, now + QUIET_MS.afterLoad);
    this.loading = false;
    if (!this.settling) return;
    this.settling = false;
    this.quietUntil = Math.max(this.quietUntil, now + QUIET_MS.afterResume);
    if (!this.commandSeek) return;
    const cost = (now - this.commandSeek.at) / 1000 - (element.currentTime - this.commandSeek.from);
    this.commandSeek = null;
    if (cost < 0) return;
    this.costs.noteMiss(cost, "command seek");
    this.loadWindow = { until: now + LOAD_WINDOW_MS, loads: 0 };
    this.buffer.noteLoaded(now);
  }

  private measureSeek(now: number): void {
    const { element, pendingSeek: seek } = this;
    if (!seek || seek.resumedAt !== null || element.paused || element.seeking) return;
    const progress = element.currentTime - seek.target;
    if (progress <= RESUMED_PROGRESS_SECONDS) return;
    const cost = (now - seek.issuedAt) / 1000 - progress;
    if (!this.costs.noteSeek(cost, seek.buffered)) {
      this.pendingSeek = null;
      return;
    }
    if (seek.isPlainDrift) recordSeekCost(element, seek.buffered, cost);
    seek.resumedAt = now;
    this.quietAfterSeek = this.deps.rateCostlyEngine();
    this.scheduleDeferred(now);
  }

  private onPlay(): void {
    // A loop restart is no fresh start.
    if (this.deps.rateCostlyEngine() && !this.hasEnded) {
      this.playGrace = { until: performance.now() + PLAY_GRACE_MS, seeks: 0 };
    }
  }

  private onPause(): void {
    this.hasEnded = this.element.ended;
    this.settling = false;
    this.dropMeasurements();
    this.dropPlans();
    this.nudge.end("pause");
  }

  private onSeeking(): void {
    const { element } = this;
    const position = element.currentTime;
    this.lastSeeking = { at: performance.now(), position };
    this.behindEdge = false;
    this.dropMeasurements();
    this.nudge.end("seek");
    if (this.pendingSeek && Math.abs(position - this.pendingSeek.target) <= OWN_TARGET_SECONDS) return;
    this.dropPlans();
    if (!isOwnSeekInFlight(element)) this.loadWindow = { until: 0, loads: 0 };
    if (element.paused) return;
    this.settling = true;
    if (!isBufferedAhead(element, position)) this.commandSeek = { at: this.lastSeeking.at, from: position };
  }

  private onWaiting(): void {
    const { element } = this;
    if (!element.paused) {
      const played = element.currentTime - this.lastSeeking.position;
      if (!element.seeking && played >= PLAYED_ON_SECONDS) this.behindEdge = true;
      this.settling = true;
      this.cancelDeferred();
    }
    this.nudge.dropSample();
    this.nudge.end("stall");
  }

  private onEmptied(): void {
    this.dropMeasurements();
    this.dropPlans();
    this.pendingSeek = null;
    this.behindEdge = false;
    this.settling = false;
    this.quietUntil = 0;
    this.loading = true;
    this.nudge.end("source");
  }

  private dropMeasurements(): void {
    this.nudge.dropSample();
    this.commandSeek = null;
    this.buffer.forget();
  }

  /** Something else has taken over the element, so what the corrector was waiting for is void. */
  private dropPlans(): void {
    this.quietAfterSeek = false;
    this.playGrace.until = 0;
    this.cancelDeferred();
    if (this.pendingSeek?.resumedAt === null) this.pendingSeek = null;
  }
}
