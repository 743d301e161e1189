import { availableParallelism, loadavg } from "node:os";
import type { Page } from "playwright-core";
import { randomNumbers } from "../../local/service/core/randomNumbers";
import type { Bench, Figure } from "../support/bench";
import { pause, until } from "../support/expect";
import { Harness } from "../support/harness";
import { expectProtection, expectTruth } from "../support/longDay/expectTruth";
import { Day } from "../support/longDay/openDay";
import { SOURCES } from "../support/longDay/sources";
import { drawStep, findStep } from "../support/longDay/steps";
import { resourcesOf } from "../support/openResources";

const MINUTES = Number(process.env.MINUTES || 60);
const SEED = Number(process.env.SEED || Date.now() % 1_000_000);
/** Names as they are printed, to repeat what led to a wrong end. */
const SCRIPT = process.env.STEPS?.split(" > ").map(findStep);

/** On a machine that is busier, a wait can run out although nothing is wrong. */
const MAX_LOAD = 4 * availableParallelism();
const LOAD_PATIENCE_MS = 10 * 60_000;

/** What became of the meeting so far. */
interface Course {
  steps: number;
  /** How often something was wrong at the end of a step. */
  wrong: number;
  /** How often a wait ran out on a machine too busy to tell why. */
  undecided: number;
  /** Of the viewer's page in Chromium, each time that this meeting's presentation had ended. */
  readings: { heapMib: number; workers: number }[];
}

/** Plays one meeting until its time is over, or until something is so wrong that it needs new viewers. */
async function playMeeting(random: () => number, endMs: number, course: Course): Promise<void> {
  const harness = new Harness("long-day");
  let sinceStart: string[] = [];
  const knownKinds = new Set<string>();
  const report = async (error: unknown) => {
    const end = isForLoad(error) ? "undecided" : "wrong";
    course[end] += 1;
    console.log(`  ${end.toUpperCase()}, with SEED=${SEED}, after: ${sinceStart.join(" > ")}`);
    console.log(`  ${error instanceof Error ? error.stack : error}`);
    await harness.describeFailure(`${end}-${course[end]}`);
    sinceStart = [];
    await untilLessBusy();
  };
  try {
    await harness.open();
    const day = new Day(harness);
    await day.open();
    await expectTruth(day);
    while (Date.now() < endMs && course.steps !== SCRIPT?.length) {
      const [name, step] = SCRIPT?.[course.steps] ?? drawStep(day, random);
      course.steps += 1;
      // Only of a script: what is presented already can't be chosen again.
      if (!step.isPossible(day)) continue;
      sinceStart.push(name);
      harness.step(name);
      try {
        await step.play(day, random);
        await expectTruth(day).catch(async (error) => {
          if (!isForLoad(error)) throw error;
          harness.step(`  on a busy machine: ${error.message}`);
          await untilLessBusy();
          await expectTruth(day);
        });
        if (day.live) {
          const { kind } = SOURCES[day.live];
          // The first scene loads its renderer, which stays.
          if (!knownKinds.has(kind)) course.readings = [];
          knownKinds.add(kind);
          continue;
        }
        await expectNothingOpen(day);
        const { workers } = await resourcesOf(day.chromium);
        course.readings.push({ heapMib: await heapMibOf(day.chromium), workers });
      } catch (error) {
        await expectProtection(day).then(() => report(error), report);
        await day.startAfresh();
        await expectTruth(day);
      }
    }
  } catch (error) {
    await report(error);
  } finally {
    await harness.close();
  }
}

/** Whether something came too late, on a machine that has too much to do. */
const isForLoad = (error: unknown): error is Error =>
  error instanceof Error && error.name === "TimeoutError" && (loadavg()[0] ?? 0) > MAX_LOAD;

async function untilLessBusy(): Promise<void> {
  const end = Date.now() + LOAD_PATIENCE_MS;
  while ((loadavg()[0] ?? 0) > MAX_LOAD && Date.now() < end) await pause(5_000);
}

/** A viewer's page that shows nothing has one connection to the service, and nothing else. */
async function expectNothingOpen({ viewers }: Day): Promise<void> {
  for (const [name, viewer] of Object.entries(viewers)) {
    await until(`${name} has closed what it needed`, async () => {
      const { connections, sockets, media } = await resourcesOf(viewer);
      return connections === 0 && sockets === 1 && media === 0;
    });
  }
}

/** A page still fills its caches in the first half of a meeting. */
function sinceMiddle(what: string, readings: number[], atMost: number): Figure {
  const middle = readings[Math.floor(readings.length / 2)] ?? 0;
  return {
    what: `a viewer's ${what} at the end of the meeting, against its middle`,
    value: (readings.at(-1) ?? 0) / (middle || 1),
    unit: "times",
    atMost,
    from: readings.map((one) => Number(one.toFixed(1))).join(", "),
  };
}

async function heapMibOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return usedSize / 2 ** 20;
}

/** A meeting of random steps and accidents. MINUTES and SEED choose its length and its course, or STEPS the very steps. */
const bench: Bench = {
  isOnlyByName: true,
  async *measure(): AsyncGenerator<Figure> {
    console.log(`  MINUTES=${MINUTES} SEED=${SEED}`);
    const random = randomNumbers(SEED);
    const endMs = Date.now() + MINUTES * 60_000;
    const course: Course = { steps: 0, wrong: 0, undecided: 0, readings: [] };
    while (Date.now() < endMs && course.steps !== SCRIPT?.length) {
      course.readings = [];
      await playMeeting(random, endMs, course);
      const { readings } = course;
      yield sinceMiddle(
        "heap",
        readings.map(({ heapMib }) => heapMib),
        1.1,
      );
      yield sinceMiddle(
        "workers",
        readings.map(({ workers }) => workers),
        1,
      );
    }
    yield { what: "steps", value: course.steps, unit: "steps" };
    yield { what: "ends that a busy machine leaves undecided", value: course.undecided, unit: "ends" };
    yield { what: "wrong ends", value: course.wrong, unit: "ends", atMost: 0 };
  },
};

export default bench;
