import { availableParallelism, cpus } from "node:os";
import { setTimeout as sleep } from "node:timers/promises";

const MEASURED_MS = 3_000;
/** Of all cores. A scenario that starts its browsers takes more than it does later. */
const IDLE_SHARE_TO_START = 0.2;

/** Returns the share of the processor's time that nobody has used during the next seconds. */
async function measureIdleShare(): Promise<number> {
  const read = () => {
    const times = cpus().map((core) => core.times);
    const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
    return {
      idle: sum(times.map(({ idle }) => idle)),
      all: sum(times.flatMap((time) => Object.values(time))),
    };
  };
  const before = read();
  await sleep(MEASURED_MS);
  const after = read();
  return (after.idle - before.idle) / (after.all - before.all);
}

/**
 * Starts the jobs in their order, another one whenever the machine has time for it. How many that are depends on the
 * machine and on what the running ones do at the moment.
 */
export async function runSideBySide(
  jobs: (() => Promise<unknown>)[],
  { idleShare = measureIdleShare, atMost = availableParallelism() } = {},
): Promise<void> {
  const running = new Set<Promise<void>>();
  for (const job of jobs) {
    if (running.size >= atMost) await Promise.race(running);
    while (running.size > 0 && (await idleShare()) < IDLE_SHARE_TO_START);
    const done = job().then(() => {
      running.delete(done);
    });
    running.add(done);
  }
  await Promise.all(running);
}
