import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { projectRoot } from "../local/build/webBuild";
import type { Bench, Figure } from "../scenarios/support/bench";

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

const names = (await readdir(folder)).map((file) => file.replace(/\.ts$/, "")).sort();
const wanted = process.argv.slice(2);
const unknown = wanted.find((name) => !names.includes(name));
if (unknown !== undefined) {
  console.log(`No bench "${unknown}". There are: ${names.join(", ")}`);
  process.exit(1);
}
let missed = 0;
const unmeasured = new Set<string>();
for (const name of wanted.length > 0 ? wanted : names) {
  const giveUp = (reason: unknown) => {
    console.log(`  ! not measured: ${reason instanceof Error ? reason.message : String(reason)}`);
    unmeasured.add(name);
  };
  // A busy machine can also break what nobody awaits any more; by itself that would end the process.
  process.on("unhandledRejection", giveUp);
  try {
    const { default: bench } = (await import(join(folder, `${name}.ts`))) as { default: Bench };
    if (bench.isOnlyByName && wanted.length === 0) continue;
    console.log(name);
    for await (const figure of await bench.measure()) {
      const { text, holds } = line(figure);
      console.log(text);
      if (!holds) missed += 1;
    }
  } catch (error) {
    giveUp(error);
  } finally {
    process.off("unhandledRejection", giveUp);
  }
}
if (unmeasured.size > 0) console.log(`Not measured, or not whole: ${[...unmeasured].join(", ")}`);
console.log(missed === 0 ? "All measured figures hold." : `${missed} figures do not hold.`);
process.exit(missed === 0 && unmeasured.size === 0 ? 0 : 1);
