import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { projectRoot } from "../local/build/webBuild";

export async function scenarioNames(): Promise<string[]> {
  const names = await readdir(join(projectRoot, "scenarios"));
  return names
    .filter((name) => name.endsWith(".ts"))
    .map((name) => name.slice(0, -3))
    .sort();
}

/** A timeout has an exit code of its own: a busy machine can cause one, so `npm test` may retry it. */
export const EXIT_CODES = { passed: 0, failed: 1, timedOut: 124 };
