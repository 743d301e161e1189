import "./optimizeLater";
import { TimeoutError } from "../scenarios/support/expect";
import { Harness } from "../scenarios/support/harness";
import type { Scenario } from "../scenarios/support/scenario";
import { EXIT_CODES, scenarioNames } from "./scenarioNames";

function stuckAfter(limitMs: number): { stuck: Promise<never>; cancel: () => void } {
  let timer: NodeJS.Timeout;
  const stuck = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new TimeoutError(`stuck: not done within ${limitMs / 1000} s`)), limitMs);
  });
  return { stuck, cancel: () => clearTimeout(timer) };
}

const END_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

async function playScenario(name: string): Promise<keyof typeof EXIT_CODES> {
  const names = await scenarioNames();
  if (!names.includes(name)) {
    console.log(`No scenario "${name}". There are: ${names.join(", ")}`);
    return "failed";
  }
  const { default: scenario } = (await import(`../scenarios/${name}.ts`)) as { default: Scenario };
  const harness = new Harness(
    name,
    { rough: process.env.ROUGH ?? scenario.rough },
    { fromSources: Boolean(process.env.SOURCES) || scenario.fromSources },
  );
  const startedAt = Date.now();
  const { stuck, cancel } = stuckAfter(scenario.limitMs);
  console.log(`${name}`);
  let closing: Promise<void> | undefined;
  const close = (): Promise<void> => (closing ??= harness.close());
  // Whatever the scenario has opened would outlive this process.
  const interrupt = (): void => void close().then(() => process.exit(130));
  for (const signal of END_SIGNALS) process.on(signal, interrupt);
  // So would it after a rejection that nobody awaits any more: by itself that ends the process at once.
  let failUnawaited: (reason: unknown) => void = () => {};
  const unawaited = new Promise<never>((_resolve, reject) => {
    failUnawaited = reject;
  });
  process.on("unhandledRejection", failUnawaited);
  try {
    await Promise.race([harness.open().then(() => scenario.play(harness)), stuck, unawaited]);
    harness.assertNoUncaughtErrors();
    console.log(`  passed in ${((Date.now() - startedAt) / 1000).toFixed(1)} s`);
    return "passed";
  } catch (error) {
    console.log(`  FAILED: ${error instanceof Error ? (error.stack ?? error.message) : String(error)}`);
    await harness.describeFailure();
    return error instanceof Error && error.name === "TimeoutError" ? "timedOut" : "failed";
  } finally {
    cancel();
    await close();
    for (const signal of END_SIGNALS) process.off(signal, interrupt);
    process.off("unhandledRejection", failUnawaited);
  }
}

const names = process.argv.slice(2);
const results = new Set<keyof typeof EXIT_CODES>();
for (const name of names.length > 0 ? names : await scenarioNames()) results.add(await playScenario(name));
const worst = (["failed", "timedOut"] as const).find((result) => results.has(result)) ?? "passed";
process.exit(EXIT_CODES[worst]);
