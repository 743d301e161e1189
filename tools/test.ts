import { readFile, rm } from "node:fs/promises";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { buildEngine } from "../local/build/buildEngine";
import { buildForHost } from "../local/build/buildForHost";
import { buildScenarioPages, buildWeb, projectRoot } from "../local/build/webBuild";
import { endAll, type Outcome, runApart } from "./runApart";
import { scenarioNames } from "./scenario";

/** A scenario needs about three cores while it encodes and decodes video. */
const SIDE_BY_SIDE = Math.max(1, Math.floor(availableParallelism() / 3));
/** Each scenario has a limit of its own; this is for one that cannot even end. */
const SCENARIO_LIMIT_MS = 7 * 60_000;
const UNITS_LIMIT_MS = 10 * 60_000;
const CHECK_LIMIT_MS = 5 * 60_000;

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

async function buildAll(): Promise<boolean> {
  try {
    await Promise.all([buildWeb(), buildScenarioPages(), buildEngine(), buildForHost()]);
    return true;
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    return false;
  }
}

/** None when the run ended before it could report. */
async function failedFiles(report: string): Promise<string[]> {
  const text = await readFile(report, "utf8").catch(() => '{"testResults":[]}');
  const { testResults } = JSON.parse(text) as { testResults: { name: string; status: string }[] };
  return testResults.filter(({ status }) => status === "failed").map(({ name }) => name);
}

async function runUnits(): Promise<boolean> {
  const report = join(projectRoot, "build/unit-tests.json");
  await rm(report, { force: true });
  const vitest = ["node_modules/vitest/vitest.mjs", "run", "--silent=passed-only"];
  const reporters = ["--reporter=dot", "--reporter=json", `--outputFile.json=${report}`];
  const first = await runApart([...vitest, ...reporters], { limitMs: UNITS_LIMIT_MS, isShown: true });
  tell("unit tests", first);
  if (first.passed) return true;
  const failed = await failedFiles(report);
  if (failed.length === 0) return false;
  const second = await runApart([...vitest, "--no-file-parallelism", ...failed], { limitMs: UNITS_LIMIT_MS });
  tell(`second try of ${failed.length} unit test files, one by one`, second);
  return second.passed;
}

const playApart = (name: string) =>
  runApart(["--import", "tsx", "tools/scenario.ts", name], { limitMs: SCENARIO_LIMIT_MS });

/** Returns the names of those that failed twice. */
async function playAll(names: string[]): Promise<string[]> {
  const waiting = [...names];
  const failedOnce: string[] = [];
  const playNext = async (): Promise<void> => {
    for (let name = waiting.shift(); name; name = waiting.shift()) {
      const outcome = await playApart(name);
      tell(name, outcome);
      if (!outcome.passed) failedOnce.push(name);
    }
  };
  await Promise.all(Array.from({ length: SIDE_BY_SIDE }, playNext));

  const failedTwice: string[] = [];
  for (const name of failedOnce) {
    const outcome = await playApart(name);
    tell(name, outcome, outcome.passed ? ": passed at the second try, alone" : " at the second try too");
    if (!outcome.passed) failedTwice.push(name);
  }
  return failedTwice;
}

const startedAt = Date.now();
const [check, isBuilt] = await Promise.all([
  runApart(["--import", "tsx", "tools/check.ts"], { limitMs: CHECK_LIMIT_MS }),
  buildAll(),
]);
tell("types, lint and format", check);
const unitsPassed = await runUnits();
const names = await scenarioNames();
const failed = isBuilt ? await playAll(names) : names;

console.log(`${((Date.now() - startedAt) / 60_000).toFixed(1)} minutes`);
if (!check.passed) console.log("Types, lint or format: FAILED");
if (!unitsPassed) console.log("Unit tests: FAILED");
if (failed.length > 0) console.log(`Failed scenarios: ${failed.join(", ")}`);
console.log(`scenarios: ${names.length - failed.length} passed, ${failed.length} failed`);
process.exit(check.passed && unitsPassed && failed.length === 0 ? 0 : 1);
