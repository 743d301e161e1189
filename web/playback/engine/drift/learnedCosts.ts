import { learnMissCost, learnRateCost, learnSeekCost } from "./driftRules";

const START = {
  usual: { seekCost: 0.15, rateCost: 0 },
  /** Where rate changes and seeks are slow. */
  costly: { seekCost: 0.4, rateCost: 0.3 },
};
const START_MISS_COST_SECONDS = 1;
/** A cost below this means that something else moved the element during the measurement. */
const IMPLAUSIBLE_COST_SECONDS = -0.25;

const learned = new WeakMap<HTMLMediaElement, LearnedCosts>();

export const rateCostOf = (element: HTMLMediaElement): number | undefined => learned.get(element)?.rateCost;

/** They belong to the element, so that a re-created player does not start from scratch. */
export function learnedCostsOf(element: HTMLMediaElement, isCostlyEngine: boolean): LearnedCosts {
  const costs = learned.get(element) ?? new LearnedCosts(isCostlyEngine ? START.costly : START.usual);
  learned.set(element, costs);
  return costs;
}

export const seconds = (value: number) => `${value.toFixed(3)} s`;
export const logDrift = (text: string) => console.debug(`[drift] ${text}`);

/** What it costs one element to be corrected, in seconds that playback loses. */
export class LearnedCosts {
  /** From a buffered seek until the element plays past its target. */
  seekCost: number;
  /** Lost by one change of the playback rate. */
  rateCost: number;
  /** From an unbuffered seek until playback goes on. */
  missCost = START_MISS_COST_SECONDS;
  private seekSamples = 0;
  private missSamples = 0;

  constructor(start: { seekCost: number; rateCost: number }) {
    this.seekCost = start.seekCost;
    this.rateCost = start.rateCost;
  }

  get isSeekMeasured(): boolean {
    return this.seekSamples > 0;
  }

  get isMissMeasured(): boolean {
    return this.missSamples > 0;
  }

  /** Returns false for a measurement that something else has disturbed. */
  noteSeek(cost: number, isBuffered: boolean): boolean {
    if (cost < IMPLAUSIBLE_COST_SECONDS) return false;
    if (!isBuffered) {
      this.noteMiss(cost, "corrective seek");
      return true;
    }
    this.seekCost = learnSeekCost(this.seekCost, cost, this.seekSamples++);
    logDrift(`seek resumed: cost ${seconds(cost)} → estimate ${seconds(this.seekCost)}`);
    return true;
  }

  noteMiss(cost: number, label: string): void {
    this.missCost = learnMissCost(this.missCost, cost, this.missSamples++);
    logDrift(`${label} load: ${seconds(cost)} → miss cost ${seconds(this.missCost)}`);
  }

  noteRateChange(cost: number, rate: number): void {
    if (cost < IMPLAUSIBLE_COST_SECONDS) return;
    this.rateCost = learnRateCost(this.rateCost, cost);
    logDrift(`rate ${rate} cost ${seconds(cost)} → estimate ${seconds(this.rateCost)}`);
  }
}
