import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { buildEngine } from "../local/build/buildEngine";
import { buildForHost } from "../local/build/buildForHost";
import { handOver } from "../local/build/handedOver";
import { buildScenarioPages, buildWeb, projectRoot } from "../local/build/webBuild";
import { bundleScenarios } from "./bundleScenarios";
import { endAll, type Outcome, runApart } from "./runApart";
import { EXIT_CODES, scenarioNames } from "./scenarioNames";
import { runSideBySide } from "./sideBySide";

/** Each scenario has a limit of its own, of 15 minutes at most; this is for one that cannot even end. */
const SCENARIO_LIMIT_MS = 16 * 60_000;
const UNITS_LIMIT_MS = 40 * 60_000;
const CHECK_LIMIT_MS = 5 * 60_000;
/** Seconds by scenario, which only decide the order. `npm test -- --save-durations` rewrites it. */
const DURATIONS_FILE = join(projectRoot, "scenarios/durations.json");

let isInterrupted = false;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => {
    isInterrupted = true;
    void endAll().then(() => process.exit(130));
  });
}

function tell(title: string, { passed, seconds, output }: Outcome, remark = ""): void {
  // What was broken off has not failed.
  if (isInterrupted) return;
  if (!passed && output) console.log(output.trimEnd());
  console.log(`${passed ? "passed" : "FAILED"}  ${seconds.toFixed(0).padStart(4)} s  ${title}${remark}`);
}

interface Player {
  /** Takes the name of a scenario. */
  script: string;
  env: NodeJS.ProcessEnv;
}

/** Builds what plays the scenarios and what they play on, unless something can't be built. */
async function buildAll(): Promise<Player | undefined> {
  try {
    const [script, web, scenarios, engine, desktop] = await Promise.all([
      bundleScenarios(),
      buildWeb(),
      buildScenarioPages(),
      buildEngine(),
      buildForHost(),
    ]);
    return { script, env: handOver({ web, scenarios, engine, desktop }) };
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    return undefined;
  }
}

async function runCheck(): Promise<boolean> {
  const outcome = await runApart(["--import", "tsx", "tools/check.ts"], { limitMs: CHECK_LIMIT_MS });
  tell("types, lint and format", outcome);
  return outcome.passed;
}

async function runUnits(): Promise<boolean> {
  const vitest = ["node_modules/vitest/vitest.mjs", "run", "--silent=passed-only", "--reporter=dot"];
  const outcome = await runApart(vitest, { limitMs: UNITS_LIMIT_MS });
  tell("unit tests", outcome);
  if (outcome.passed)
    for (const line of outcome.output.match(/^ *(Test Files|Tests) .*/gm) ?? []) console.log(line);
  return outcome.passed;
}

/**
 * Plays the longest first, so that no long one is left to run alone at the end. One that ran out of time is played
 * once more, alone; one that saw something wrong is not.
 */
async function playAll(player: Player, names: string[]): Promise<{ failed: string[]; retried: string[] }> {
  const known: Record<string, number> = JSON.parse(await readFile(DURATIONS_FILE, "utf8"));
  const outcomes = new Map<string, Outcome>();
  const play = async (name: string, remark = "") => {
    const args = ["--enable-source-maps", player.script, name];
    const outcome = await runApart(args, { limitMs: SCENARIO_LIMIT_MS, env: player.env });
    outcomes.set(name, outcome);
    tell(name, outcome, remark);
  };
  const secondsOf = (name: string) => known[name] ?? SCENARIO_LIMIT_MS / 1000;
  const longestFirst = names.toSorted((a, b) => secondsOf(b) - secondsOf(a));
  await runSideBySide(longestFirst.map((name) => () => play(name)));

  const retried = [...outcomes]
    .filter(([, { exitCode, hitLimit }]) => hitLimit || exitCode === EXIT_CODES.timedOut)
    .map(([name]) => name);
  for (const name of retried) await play(name, " (second try, alone)");

  if (process.argv.includes("--save-durations")) {
    // One that failed has not played to its end.
    const secondsNow = (name: string) => {
      const outcome = outcomes.get(name);
      return outcome?.passed ? Math.round(outcome.seconds) : known[name];
    };
    const durations = Object.fromEntries(names.map((name) => [name, secondsNow(name)]));
    await writeFile(DURATIONS_FILE, `${JSON.stringify(durations, null, 2)}\n`);
  }
  return { failed: names.filter((name) => !outcomes.get(name)?.passed), retried };
}

const startedAt = Date.now();
const others = Promise.all([runCheck(), runUnits()]);
const player = await buildAll();
const names = await scenarioNames();
const { failed, retried } = await playAll(player ?? { script: "", env: {} }, player ? names : []);
const [checkPassed, unitsPassed] = await others;
if (!player) failed.push(...names);

console.log(`${((Date.now() - startedAt) / 60_000).toFixed(1)} minutes`);
if (!checkPassed) console.log("Types, lint or format: FAILED");
if (!unitsPassed) console.log("Unit tests: FAILED");
// Those need a look all the same: a race looks just like a busy machine.
if (retried.length > 0) console.log(`Ran out of time and were played again: ${retried.join(", ")}`);
if (failed.length > 0) console.log(`Failed scenarios: ${failed.join(", ")}`);
console.log(`scenarios: ${names.length - failed.length} passed, ${failed.length} failed`);
process.exit(checkPassed && unitsPassed && failed.length === 0 ? 0 : 1);
