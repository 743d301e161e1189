import type { Page } from "playwright-core";
import type { Bench, Figure } from "../support/bench";
import { until } from "../support/expect";
import { Harness } from "../support/harness";
import { expectTruth } from "../support/longDay/expectTruth";
import { Day } from "../support/longDay/openDay";
import { drawStep } from "../support/longDay/steps";
import { resourcesOf } from "../support/openResources";

const MINUTES = Number(process.env.MINUTES || 60);
const SEED = Number(process.env.SEED || Date.now() % 1_000_000);

interface Meeting {
  steps: string[];
  /** Of the viewer's page in Chromium, each time that nothing was presented. */
  heapMib: number[];
  error?: unknown;
}

/** Returns numbers from 0 up to 1, the same ones for the same seed. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Plays one meeting until its time is over or something is wrong. */
async function playMeeting(random: () => number, endMs: number): Promise<Meeting> {
  const harness = new Harness("long-day");
  const meeting: Meeting = { steps: [], heapMib: [] };
  try {
    await harness.open();
    const day = new Day(harness);
    await day.open();
    await expectTruth(day);
    while (Date.now() < endMs) {
      const [name, step] = drawStep(day, random);
      meeting.steps.push(name);
      harness.step(name);
      await step.play(day, random);
      await expectTruth(day);
      if (!day.live) {
        await expectNothingOpen(day);
        meeting.heapMib.push(await heapMibOf(day.chromium));
      }
    }
  } catch (error) {
    meeting.error = error;
    await harness.describeFailure();
  } finally {
    await harness.close();
  }
  return meeting;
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

async function heapMibOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return usedSize / 2 ** 20;
}

/** A meeting of random steps and accidents. MINUTES and SEED choose its length and its course. */
const bench: Bench = {
  isOnlyByName: true,
  async *measure(): AsyncGenerator<Figure> {
    console.log(`  MINUTES=${MINUTES} SEED=${SEED}`);
    const random = randomNumbers(SEED);
    const endMs = Date.now() + MINUTES * 60_000;
    let steps = 0;
    let wrongEnds = 0;
    while (Date.now() < endMs) {
      const { steps: played, heapMib, error } = await playMeeting(random, endMs);
      steps += played.length;
      const [first, last] = [heapMib[0], heapMib.at(-1)];
      if (first && last) {
        yield {
          what: `growth of a viewer's heap over ${played.length} steps`,
          value: last - first,
          unit: "MiB",
          from: heapMib.map((one) => one.toFixed(1)).join(", "),
        };
      }
      if (!error) continue;
      wrongEnds += 1;
      console.log(`  WRONG, SEED=${SEED}, after: ${played.join(" > ")}`);
      console.log(`  ${error instanceof Error ? error.stack : error}`);
    }
    yield { what: "steps", value: steps, unit: "steps" };
    yield { what: "wrong ends", value: wrongEnds, unit: "ends", atMost: 0 };
  },
};

export default bench;
