import { isAdvancing } from "../../sync/bufferedRanges";
import { recordCorrection } from "../../sync/driftStats";
import {
  classifyDrift,
  type DriftDecision,
  NUDGE_TIMEOUT_SECONDS,
  nudgeConverged,
  rateSampleCost,
} from "./driftRules";
import { type LearnedCosts, logDrift, seconds } from "./learnedCosts";

/** A rate change is measured after `min`, unless it took longer than `max` or a seek came shortly before. */
const SAMPLE_MS = { min: 750, max: 1500, sinceSeek: 1000 };

/** Plays one element a little faster or slower until it has caught up, and measures what each rate change costs. */
export class RateNudge {
  private nudge: { rate: number; startAt: number; expected: number } | null = null;
  private sample: { rate: number; at: number; media: number } | null = null;

  constructor(
    private readonly element: HTMLMediaElement,
    private readonly costs: LearnedCosts,
  ) {}

  /** The rate of the running nudge. */
  get rate(): number | undefined {
    return this.nudge?.rate;
  }

  /** Starts the nudge, or lets it go on towards `to`. */
  run(rate: number, to: number, elementTime: number, now: number, cause = ""): DriftDecision {
    const drift = Math.abs(to - elementTime);
    const isRunning = this.nudge?.rate === rate;
    this.nudge = { rate, startAt: now, expected: to };
    if (!isRunning) {
      this.element.playbackRate = rate;
      logDrift(`${seconds(drift)}${cause} → rate ${rate}`);
      const classified = classifyDrift(to, elementTime, this.element.duration);
      recordCorrection(this.element, "rate", classified.drift, undefined, classified.kind);
    }
    return { kind: "rate", rate, drift };
  }

  end(reason: string): void {
    if (!this.nudge) return;
    const { rate } = this.nudge;
    this.nudge = null;
    if (this.element.playbackRate === rate) this.element.playbackRate = 1;
    logDrift(`rate ${rate} → 1 (${reason})`);
  }

  endIfConverged(remaining: number): void {
    if (this.nudge && nudgeConverged(remaining, this.nudge.rate, this.costs.rateCost)) this.end("converged");
  }

  onProgress(now: number, lastSeekAt: number): void {
    this.measure(now, lastSeekAt);
    if (!this.nudge) return;
    const elapsed = (now - this.nudge.startAt) / 1000;
    this.endIfConverged(this.nudge.expected + elapsed - this.element.currentTime);
    if (elapsed > NUDGE_TIMEOUT_SECONDS) this.end("timeout");
  }

  /** Only a change in the middle of steady playback can be measured. */
  onRateChange(isSteady: boolean): void {
    const { playbackRate: rate, currentTime: media } = this.element;
    if (this.nudge?.rate !== rate) this.nudge = null;
    this.sample = isSteady ? { rate, at: performance.now(), media } : null;
  }

  dropSample(): void {
    this.sample = null;
  }

  private measure(now: number, lastSeekAt: number): void {
    const { element, sample } = this;
    if (!sample || now - sample.at < SAMPLE_MS.min) return;
    this.sample = null;
    const isDisturbed = lastSeekAt > sample.at - SAMPLE_MS.sinceSeek;
    if (now - sample.at > SAMPLE_MS.max || isDisturbed || !isAdvancing(element)) return;
    const progress = element.currentTime - sample.media;
    this.costs.noteRateChange(rateSampleCost(sample.rate, (now - sample.at) / 1000, progress), sample.rate);
  }
}
