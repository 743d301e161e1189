import { expect, test, vi } from "vitest";
import { PipelineRun, type PipelineSink } from "./PipelineRun";

test("a conversion that takes minutes gives a sign of life at least once a minute, until it ends", async () => {
  vi.useFakeTimers();
  const signs: number[] = [];
  const run = new PipelineRun({} as PipelineSink, { onLog: () => signs.push(Date.now()) }, {});
  const startedAt = Date.now();
  const converting = new Promise<void>((resolve) => setTimeout(resolve, 300_000));
  await Promise.all([run.logWaiting("Chunk 1", converting), vi.advanceTimersByTimeAsync(600_000)]);
  const silences = signs.map((at, index) => at - (signs[index - 1] ?? startedAt));
  expect(Math.max(...silences)).toBeLessThan(60_000);
  expect(signs.at(-1)).toBeLessThanOrEqual(startedAt + 300_000);
  expect(signs.at(-1)).toBeGreaterThan(startedAt + 240_000);
  vi.useRealTimers();
});
