import type { Stage } from "./stage";

export interface Scenario {
  name: string;
  play(stage: Stage): Promise<void>;
  /** How long the story may take before it counts as stuck. */
  limitMs: number;
}

/** A user's story, played against the real service in a real browser. It fails by throwing. */
export function scenario(
  name: string,
  play: (stage: Stage) => Promise<void>,
  { limitMs = 300_000 }: { limitMs?: number } = {},
): Scenario {
  return { name, play, limitMs };
}
