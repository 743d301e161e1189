import { afterEach, expect, test, vi } from "vitest";
import { ffmpegFaults, liveInstances } from "../../../local/media/nodeFfmpeg";
import { FFmpegPool, pickPoolSize, withPoolInstance } from "./FFmpegPool";
import { FFMPEG_CONFIG } from "./FfmpegInstance";

let pool: FFmpegPool | undefined;
function createPool(size: number) {
  pool = new FFmpegPool(size, FFMPEG_CONFIG);
  return pool;
}

afterEach(() => {
  pool?.destroy();
  ffmpegFaults.load = undefined;
  vi.unstubAllGlobals();
  expect(liveInstances.size).toBe(0);
});

test.each([
  [{ hardwareConcurrency: 8, deviceMemory: 8 }, 1080, "s3", 7],
  [{ hardwareConcurrency: 8, deviceMemory: 4 }, 1080, "s3", 3],
  [{ hardwareConcurrency: 16 }, 1080, "s3", 12],
  [{ hardwareConcurrency: 16 }, 2160, "mediapackage", 2],
  [{ hardwareConcurrency: 1 }, 1080, "s3", 1],
  [{}, 1080, "s3", 3],
] as const)("%j, %sp, %s: %s instances", (device, height, pipeline, size) => {
  vi.stubGlobal("navigator", device);
  expect(pickPoolSize((height * 16) / 9, height, pipeline)).toBe(size);
});

test("a full pool hands the first released instance to the first waiter", async () => {
  const pool = createPool(2);
  const [first, second, third] = [pool.acquire(), pool.acquire(), pool.acquire()];
  await first;
  pool.release(await second);
  expect(await third).toBe(await second);
  expect(liveInstances.size).toBe(2);
});

test("an instance serves 30 jobs, and none after a failed one", async () => {
  const pool = createPool(1);
  const jobs = Array.from({ length: 33 }, (_, job) =>
    withPoolInstance(pool, async (instance) => (job === 31 ? Promise.reject(instance) : instance)).catch(
      (used) => used,
    ),
  );
  const used = await Promise.all(jobs);
  expect([...new Set(used)].map((instance) => used.indexOf(instance))).toEqual([0, 30, 32]);
});

test("failed loads leave no waiter behind, and the pool usable", async () => {
  const pool = createPool(1);
  ffmpegFaults.load = () => Promise.reject("refused");
  const results = await Promise.allSettled([pool.prewarm(), pool.acquire(), pool.acquire(), pool.acquire()]);
  expect(results).toEqual(Array(4).fill({ status: "rejected", reason: new Error("refused") }));
  ffmpegFaults.load = undefined;
  expect((await pool.acquire()).loaded).toBe(true);
});

test("destroying ends the loads and rejects the waiters", async () => {
  const pool = createPool(2);
  ffmpegFaults.load = () => new Promise(() => {});
  const [warming, waiting] = [pool.prewarm(), pool.acquire()];
  pool.destroy();
  await expect(waiting).rejects.toThrow("FFmpegPool: destroyed");
  await expect(pool.acquire()).rejects.toThrow("FFmpegPool: destroyed");
  await warming;
});
