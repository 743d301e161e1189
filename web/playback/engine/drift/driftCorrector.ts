import { listen } from "../../../lib/listen";
import { isPositiveNumber } from "../../../lib/numbers";
import { isAdvancing, isBufferedAt, ReadyState, seekableEnd, toTimeRanges } from "../../sync/bufferedRanges";
import { recordCorrection, recordSeekCost } from "../../sync/driftStats";
import { isOwnSeekInFlight } from "../../sync/ownSeek";
import {
  classifyDrift,
  DEAD_BAND_SECONDS,
  type DriftDecision,
  decideDriftCorrection,
  isSeekPreferred,
  learnMissCost,
  learnRateCost,
  learnSeekCost,
  NUDGE_TIMEOUT_SECONDS,
  nudgeConverged,
  nudgeRateFor,
  rateSampleCost,
  SEEK_THRESHOLD_SECONDS,
} from "./driftRules";

const RATE_SAMPLE_MS = { min: 750, max: 1500, sinceSeek: 1000 };
const COOLDOWN_MS = { unresumed: 5000, resumed: 1000 };
const QUIET_MS = { afterResume: 1000, afterLoad: 2000 };
/** After a slow load, another seek would most likely mean another slow load. */
const LOAD_WINDOW_MS = 10_000;
const BUFFER_WAIT = { windowMs: 4000, leastFillRate: 0.1, leastMs: 250, blindMs: 500, blindUntilMs: 2000 };
/** WebKit stutters for a while after a play, and again after each seek. */
const PLAY_GRACE_MS = 6000;
const AFTER_SEEK_TOLERANCE_SECONDS = 0.15;
const BUFFERED_AHEAD_SECONDS = 0.5;
const RANGE_START_SLACK_SECONDS = 0.05;
const MISS_LEAD_SECONDS = 0.25;
const END_MARGIN_SECONDS = 0.1;
const RESUMED_PROGRESS_SECONDS = 0.02;
/** A cost below this means that something else moved the element during the measurement. */
const IMPLAUSIBLE_COST_SECONDS = -0.25;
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

/** In seconds. They belong to the element, so that a re-created player does not start from scratch. */
interface LearnedCosts {
  /** From a buffered seek until the element plays past its target. */
  seekCost: number;
  seekSamples: number;
  /** Lost by one change of the playback rate. */
  rateCost: number;
  /** From an unbuffered seek until playback goes on. */
  missCost: number;
  missSamples: number;
}

interface DriftSeek {
  issuedAt: number;
  target: number;
  buffered: boolean;
  /** Neither a loop wrap nor a resync. */
  isPlainDrift: boolean;
  resumedAt: number | null;
}

const learnedCosts = new WeakMap<HTMLMediaElement, LearnedCosts>();

export const rateCostOf = (element: HTMLMediaElement): number | undefined =>
  learnedCosts.get(element)?.rateCost;

export const createDriftCorrector = (element: HTMLMediaElement, deps: DriftCorrectorDeps): DriftCorrector =>
  new DriftCorrector(element, deps);

const log = (text: string) => console.debug(`[drift] ${text}`);
const seconds = (value: number) => `${value.toFixed(3)} s`;

/**
 * Applies the drift rules to one element: nudges its rate or seeks it ahead, learns what both cost, and
 * keeps quiet while the element recovers from a seek or a load. Times are monotonic milliseconds.
 */
export class DriftCorrector {
  private readonly costs: LearnedCosts;
  private readonly stopListening: () => void;

  private nudge: { rate: number; startAt: number; expected: number } | null = null;
  private pendingSeek: DriftSeek | null = null;
  private deferred: { run(): void; dueAt?: number; timer?: ReturnType<typeof setTimeout> } | null = null;

  private rateSample: { rate: number; at: number; media: number } | null = null;
  /** An unbuffered seek that somebody else issued during playback. */
  private commandSeek: { at: number; from: number } | null = null;
  private loadSample: { at: number; bufferedEnd: number } | null = null;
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
    this.costs = learnedCosts.get(element) ?? {
      ...(deps.rateCostlyEngine() ? { seekCost: 0.4, rateCost: 0.3 } : { seekCost: 0.15, rateCost: 0 }),
      seekSamples: 0,
      missCost: 1,
      missSamples: 0,
    };
    learnedCosts.set(element, this.costs);
    this.loading = element.readyState < ReadyState.FUTURE_DATA;
    this.stopListening = listen(element, {
      play: () => this.onPlay(),
      pause: () => this.onPause(),
      seeking: () => this.onSeeking(),
      waiting: () => this.onWaiting(),
      timeupdate: () => this.onProgress(),
      ratechange: () => this.onRateChange(),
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
    const none = { kind: "none", drift: Math.abs(expected - elementTime) } as const;
    if (this.deps.hold() || this.isBusy() || now < this.quietUntil) return none;

    const canRate = this.deps.canRate() && (this.nudge !== null || element.playbackRate === 1);
    const rateUsable = !isSeekPreferred(canRate, costs.rateCost);
    // A start is always a little late; the next periodic check sees how late it really was.
    if (request.fromPause && (rateUsable || this.deps.rateCostlyEngine())) return none;

    const decision = decideDriftCorrection({
      elementTime,
      expectedTime: expected,
      playing,
      canRate,
      visibility,
      seekCost: costs.seekCost,
      seekCostMeasured: costs.seekSamples > 0,
      rateCost: costs.rateCost,
      nudgeRate: this.nudge?.rate,
      uploading: request.uploading && this.behindEdge,
    });
    const clamped = { ...request, to: expected };
    const isCoolingDown = this.isCoolingDown(now);
    if (isCoolingDown && playing && decision.kind !== "none") {
      this.defer(clamped, now);
      return none;
    }
    if (decision.drift <= DEAD_BAND_SECONDS) this.behindEdge = false;
    if (isCoolingDown || decision.kind === "none") {
      this.endNudgeIfConverged(expected - elementTime);
      return none;
    }
    if (decision.kind === "rate") return this.runNudge(decision.rate, clamped, now);
    return this.seekUnlessCostly(decision, clamped, rateUsable, now);
  }

  dispose(): void {
    this.cancelDeferred();
    this.endNudge("dispose");
    this.pendingSeek = null;
    this.stopListening();
  }

  // ---- correcting

  private isBusy(): boolean {
    const { element } = this;
    if (this.loading && element.readyState === ReadyState.NOTHING) return true;
    return !element.paused && (this.settling || (!this.pendingSeek && !isAdvancing(element)));
  }

  private latestTarget(): number {
    return (seekableEnd(this.element) ?? Number.POSITIVE_INFINITY) - END_MARGIN_SECONDS;
  }

  private runNudge(rate: number, { to, elementTime }: DriftRequest, now: number, cause = ""): DriftDecision {
    const drift = Math.abs(to - elementTime);
    const isRunning = this.nudge?.rate === rate;
    this.nudge = { rate, startAt: now, expected: to };
    if (!isRunning) {
      this.element.playbackRate = rate;
      log(`${seconds(drift)}${cause} → rate ${rate}`);
      const classified = classifyDrift(to, elementTime, this.element.duration);
      recordCorrection(this.element, "rate", classified.drift, undefined, classified.kind);
    }
    return { kind: "rate", rate, drift };
  }

  private endNudgeIfConverged(remaining: number): void {
    if (this.nudge && nudgeConverged(remaining, this.nudge.rate, this.costs.rateCost))
      this.endNudge("converged");
  }

  private endNudge(reason: string): void {
    if (!this.nudge) return;
    const { rate } = this.nudge;
    this.nudge = null;
    if (this.element.playbackRate === rate) this.element.playbackRate = 1;
    log(`rate ${rate} → 1 (${reason})`);
  }

  private seekUnlessCostly(
    decision: Extract<DriftDecision, { kind: "seek" }>,
    request: DriftRequest,
    rateUsable: boolean,
    now: number,
  ): DriftDecision {
    const { element, costs } = this;
    const { drift } = decision;
    const { to: expected, elementTime } = request;
    const none = { kind: "none", drift } as const;
    const end = isPositiveNumber(element.duration)
      ? element.duration - END_MARGIN_SECONDS
      : Number.POSITIVE_INFINITY;
    const classified = classifyDrift(expected, elementTime, element.duration);
    const isPlainDrift = classified.kind === "drift";
    let target = Math.max(0, Math.min(decision.to, end));

    if (isAdvancing(element)) {
      const isBuffered = this.isBufferedAhead(target);
      const hasJustLoaded = now < this.loadWindow.until && this.loadWindow.loads >= 1;
      if (this.isWithinPlayGrace(drift, now)) return none;
      if (this.quietAfterSeek && drift <= AFTER_SEEK_TOLERANCE_SECONDS) return none;
      if ((hasJustLoaded || !isBuffered) && drift <= SEEK_THRESHOLD_SECONDS) return none;
      if (isPlainDrift && hasJustLoaded && rateUsable) {
        return this.runNudge(nudgeRateFor(expected - elementTime), request, now, " after a load");
      }
      if (isPlainDrift && !isBuffered) {
        if (hasJustLoaded) return none;
        const waitMs = this.bufferWaitMs(target, now);
        if (waitMs !== null) {
          this.defer(request, now, now + waitMs);
          log(`${seconds(drift)}: waiting ${Math.round(waitMs)} ms for the buffer`);
          return none;
        }
        // Aim at where the room will be once the load is done.
        const ahead = Math.min(expected + costs.missCost + MISS_LEAD_SECONDS, this.latestTarget(), end);
        if (costs.missSamples > 0) target = Math.max(target, ahead);
        this.loadSample = null;
        this.loadWindow = { until: now + LOAD_WINDOW_MS, loads: this.loadWindow.loads + 1 };
      }
    }

    const buffered = this.isBufferedAhead(target);
    this.endNudge("seek");
    this.pendingSeek = { issuedAt: now, target, buffered, isPlainDrift, resumedAt: null };
    element.currentTime = target;
    recordCorrection(element, "seek", classified.drift, buffered, classified.kind);
    log(`${seconds(drift)} → seek ${target.toFixed(3)} (ahead ${seconds(target - expected)})`);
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

  // ---- the buffer

  private isBufferedAhead(time: number): boolean {
    return isBufferedAt(this.element, time, BUFFERED_AHEAD_SECONDS);
  }

  private bufferedEnd(): number {
    const time = this.element.currentTime;
    const around = toTimeRanges(this.element.buffered).find(
      ([start, end]) => start <= time + RANGE_START_SLACK_SECONDS && end >= time,
    );
    return around?.[1] ?? time;
  }

  /** How long until a buffer that is still filling reaches the target; null when waiting is not worth it. */
  private bufferWaitMs(target: number, now: number): number | null {
    if (!this.loadSample) return null;
    const ageMs = now - this.loadSample.at;
    const leftMs = BUFFER_WAIT.windowMs - ageMs;
    if (leftMs <= 0) return null;
    const bufferedEnd = this.bufferedEnd();
    // Net of playback, which moves the target on by one second per second.
    const fillRate = ageMs > 0 ? ((bufferedEnd - this.loadSample.bufferedEnd) * 1000) / ageMs - 1 : 0;
    if (fillRate < BUFFER_WAIT.leastFillRate) {
      return ageMs < BUFFER_WAIT.blindUntilMs ? Math.min(BUFFER_WAIT.blindMs, leftMs) : null;
    }
    const neededMs = ((target + BUFFERED_AHEAD_SECONDS - bufferedEnd) / fillRate) * 1000;
    return neededMs <= leftMs ? Math.max(BUFFER_WAIT.leastMs, neededMs) : null;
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

  // ---- learning

  private onProgress(): void {
    const now = performance.now();
    this.checkResumed(now);
    this.measureSeek(now);
    this.measureRate(now);
    if (!this.nudge) return;
    const elapsed = (now - this.nudge.startAt) / 1000;
    this.endNudgeIfConverged(this.nudge.expected + elapsed - this.element.currentTime);
    if (elapsed > NUDGE_TIMEOUT_SECONDS) this.endNudge("timeout");
  }

  private checkResumed(now: number): void {
    if (!isAdvancing(this.element)) return;
    if (this.loading) this.quietUntil = Math.max(this.quietUntil, now + QUIET_MS.afterLoad);
    this.loading = false;
    if (!this.settling) return;
    this.settling = false;
    this.quietUntil = Math.max(this.quietUntil, now + QUIET_MS.afterResume);
    if (!this.commandSeek) return;
    const cost = (now - this.commandSeek.at) / 1000 - (this.element.currentTime - this.commandSeek.from);
    this.commandSeek = null;
    if (cost < 0) return;
    this.learnMiss(cost, "command seek");
    this.loadWindow = { until: now + LOAD_WINDOW_MS, loads: 0 };
    this.loadSample = { at: now, bufferedEnd: this.bufferedEnd() };
  }

  private measureSeek(now: number): void {
    const { element, costs, pendingSeek: seek } = this;
    if (!seek || seek.resumedAt !== null || element.paused || element.seeking) return;
    const progress = element.currentTime - seek.target;
    if (progress <= RESUMED_PROGRESS_SECONDS) return;
    const cost = (now - seek.issuedAt) / 1000 - progress;
    if (cost < IMPLAUSIBLE_COST_SECONDS) {
      this.pendingSeek = null;
      return;
    }
    if (seek.buffered) {
      costs.seekCost = learnSeekCost(costs.seekCost, cost, costs.seekSamples++);
      log(`seek resumed: cost ${seconds(cost)} → estimate ${seconds(costs.seekCost)}`);
    } else {
      this.learnMiss(cost, "corrective seek");
    }
    if (seek.isPlainDrift) recordSeekCost(element, seek.buffered, cost);
    seek.resumedAt = now;
    this.quietAfterSeek = this.deps.rateCostlyEngine();
    this.scheduleDeferred(now);
  }

  private measureRate(now: number): void {
    const { element, costs, rateSample: sample } = this;
    if (!sample || now - sample.at < RATE_SAMPLE_MS.min) return;
    this.rateSample = null;
    const isDisturbed = this.lastSeeking.at > sample.at - RATE_SAMPLE_MS.sinceSeek;
    if (now - sample.at > RATE_SAMPLE_MS.max || isDisturbed || !isAdvancing(element)) return;
    const cost = rateSampleCost(sample.rate, (now - sample.at) / 1000, element.currentTime - sample.media);
    if (cost < IMPLAUSIBLE_COST_SECONDS) return;
    costs.rateCost = learnRateCost(costs.rateCost, cost);
    log(`rate ${sample.rate} cost ${seconds(cost)} → estimate ${seconds(costs.rateCost)}`);
  }

  private learnMiss(cost: number, label: string): void {
    const { costs } = this;
    costs.missCost = learnMissCost(costs.missCost, cost, costs.missSamples++);
    log(`${label} load: ${seconds(cost)} → miss cost ${seconds(costs.missCost)}`);
  }

  // ---- element events

  private onPlay(): void {
    // A loop restart is no fresh start.
    if (this.deps.rateCostlyEngine() && !this.hasEnded) {
      this.playGrace = { until: performance.now() + PLAY_GRACE_MS, seeks: 0 };
    }
  }

  private onPause(): void {
    this.hasEnded = this.element.ended;
    this.settling = false;
    this.dropSamples();
    this.dropPlans();
    this.endNudge("pause");
  }

  private onSeeking(): void {
    const { element } = this;
    const position = element.currentTime;
    this.lastSeeking = { at: performance.now(), position };
    this.behindEdge = false;
    this.dropSamples();
    this.endNudge("seek");
    if (this.pendingSeek && Math.abs(position - this.pendingSeek.target) <= OWN_TARGET_SECONDS) return;
    this.dropPlans();
    if (!isOwnSeekInFlight(element)) this.loadWindow = { until: 0, loads: 0 };
    if (element.paused) return;
    this.settling = true;
    if (!this.isBufferedAhead(position)) this.commandSeek = { at: this.lastSeeking.at, from: position };
  }

  private onWaiting(): void {
    const { element } = this;
    if (!element.paused) {
      const played = element.currentTime - this.lastSeeking.position;
      if (!element.seeking && played >= PLAYED_ON_SECONDS) this.behindEdge = true;
      this.settling = true;
      this.cancelDeferred();
    }
    this.rateSample = null;
    this.endNudge("stall");
  }

  private onEmptied(): void {
    this.dropSamples();
    this.dropPlans();
    this.pendingSeek = null;
    this.behindEdge = false;
    this.settling = false;
    this.quietUntil = 0;
    this.loading = true;
    this.endNudge("source");
  }

  private onRateChange(): void {
    const { playbackRate: rate, currentTime: media } = this.element;
    if (this.nudge?.rate !== rate) this.nudge = null;
    const isSteady = !this.settling && isAdvancing(this.element);
    this.rateSample = isSteady ? { rate, at: performance.now(), media } : null;
  }

  private dropSamples(): void {
    this.rateSample = null;
    this.commandSeek = null;
    this.loadSample = null;
  }

  /** Something else has taken over the element, so what the corrector was waiting for is void. */
  private dropPlans(): void {
    this.quietAfterSeek = false;
    this.playGrace.until = 0;
    this.cancelDeferred();
    if (this.pendingSeek?.resumedAt === null) this.pendingSeek = null;
  }
}
