import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { projectRoot } from "./webBuild";

/**
 * A figure that matters, measured beside the plain way to do the same in one run, so that it holds
 * on any machine. Without a limit it is only printed.
 */
export interface Figure {
  what: string;
  value: number;
  unit: string;
  atMost?: number;
  atLeast?: number;
  /** The measurements behind a ratio. */
  from?: string;
}

export interface Bench {
  name: string;
  measure(): Promise<Figure[]>;
}

const folder = join(projectRoot, "scenarios/bench");

function line({ what, value, unit, atMost, atLeast, from }: Figure): { text: string; holds: boolean } {
  const holds = !(atMost !== undefined && value > atMost) && !(atLeast !== undefined && value < atLeast);
  const limit =
    atMost !== undefined ? ` (at most ${atMost})` : atLeast !== undefined ? ` (at least ${atLeast})` : "";
  const shown = Number.isInteger(value) ? String(value) : value.toFixed(2);
  return {
    text: `  ${holds ? " " : "!"} ${what}: ${shown} ${unit}${limit}${from ? `  [${from}]` : ""}`,
    holds,
  };
}

const wanted = process.argv.slice(2);
const files = existsSync(folder) ? (await readdir(folder)).filter((name) => name.endsWith(".ts")).sort() : [];
let missed = 0;
for (const file of files) {
  const { default: bench } = (await import(join(folder, file))) as { default?: Bench };
  if (!bench || (wanted.length > 0 && !wanted.includes(bench.name))) continue;
  console.log(bench.name);
  for (const figure of await bench.measure()) {
    const { text, holds } = line(figure);
    console.log(text);
    if (!holds) missed += 1;
  }
}
console.log(missed === 0 ? "All figures hold." : `${missed} figures do not hold.`);
process.exit(missed === 0 ? 0 : 1);
