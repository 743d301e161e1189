import type { Harness } from "./harness";

export interface Scenario {
  name: string;
  play(harness: Harness): Promise<void>;
  /** How long the scenario may take before it counts as stuck. */
  limitMs: number;
  /** Makes the local service rough, as `ROUGH` does, which comes first. */
  rough?: string;
  /** Plays on the pages that `npm start` serves: from their sources, with React's StrictMode. So does `SOURCES=1`. */
  fromSources?: boolean;
}

/** A user's scenario, played against the real service in a real browser. It fails by throwing. */
export function scenario(
  name: string,
  play: (harness: Harness) => Promise<void>,
  { limitMs = 600_000, ...options }: Partial<Omit<Scenario, "name" | "play">> = {},
): Scenario {
  return { name, play, limitMs, ...options };
}

/** Played against a service that behaves like several nodes behind a load balancer. */
export const roughScenario: typeof scenario = (name, play, options) =>
  scenario(name, play, { rough: "2", ...options });

/** Played on the pages that a newcomer sees. */
export const startScenario: typeof scenario = (name, play, options) =>
  scenario(name, play, { fromSources: true, ...options });
