import { afterEach, expect, test, vi } from "vitest";
import { ffmpegFaults, liveInstances } from "../../../local/media/nodeFfmpeg";
import { FFMPEG_CONFIG, FfmpegInstance } from "./FfmpegInstance";
import { argv } from "./ffmpegArgs";
import {
  FFmpegLoadCancelledError,
  getFFmpeg,
  preloadFFmpeg,
  resetFFmpeg,
  terminateFFmpeg,
  withFfmpegTimeout,
  withSharedFfmpeg,
} from "./sharedFfmpeg";

afterEach(() => {
  delete ffmpegFaults.load;
  terminateFFmpeg();
  expect(liveInstances.size).toBe(0);
});

const loadForever = () => {
  ffmpegFaults.load = () => new Promise(() => {});
};

test("callers share one load, which terminating cancels", async () => {
  loadForever();
  const loads = Promise.allSettled([getFFmpeg(), getFFmpeg(), preloadFFmpeg()]);
  await vi.waitFor(() => expect(liveInstances.size).toBe(1));
  terminateFFmpeg();
  const cancelled = { status: "rejected", reason: new FFmpegLoadCancelledError() };
  expect(await loads).toEqual([cancelled, cancelled, { status: "fulfilled" }]);
});

test("the instance ends a minute after its last use", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const instances: number[] = [];
  await preloadFFmpeg();
  for (const use of [withSharedFfmpeg, () => {}]) {
    vi.advanceTimersByTime(40_000);
    await use(async () => {});
    instances.push(liveInstances.size);
  }
  vi.advanceTimersByTime(20_000);
  vi.useRealTimers();
  expect([...instances, liveInstances.size]).toEqual([1, 1, 0]);
});

test("jobs take turns, and neither a reset nor another job's end disturbs one", async () => {
  const log: string[] = [];
  const job = (name: string, work: () => unknown) =>
    withSharedFfmpeg(async (instance) => {
      log.push(`${name} begins`);
      await work();
      log.push(`${name} ends with ${await instance.exec(["-version"])}`);
      return instance;
    }).catch(() => undefined);
  const poster = job("poster", async () => {
    terminateFFmpeg();
    await resetFFmpeg();
  });
  const badFile = job("bad file", () => Promise.reject(new Error("bad file")));
  const upload = job("upload", () => {});
  const [used] = [await poster, await badFile];
  expect(used?.loaded).toBe(false);
  expect(await getFFmpeg()).toBe(await upload);
  expect(log).toEqual([
    "poster begins",
    "poster ends with 0",
    "bad file begins",
    "upload begins",
    "upload ends with 0",
  ]);
});

test("an aborted job loses its turn at once; one that is stuck is ended for the next", async () => {
  await getFFmpeg();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const abort = new AbortController();
  const begun = vi.fn();
  const stuck = () => {
    begun();
    return new Promise(() => {});
  };
  const jobs = [stuck, stuck].map((job) => withSharedFfmpeg(job, { signal: abort.signal }));
  const next = withSharedFfmpeg((instance) => instance.exec(["-version"]));
  await vi.waitFor(() => expect(begun).toHaveBeenCalled());
  abort.abort("cancelled");
  const refused = { status: "rejected", reason: "cancelled" };
  expect(await Promise.allSettled(jobs)).toEqual([refused, refused]);
  await vi.advanceTimersByTimeAsync(2_000);
  vi.useRealTimers();
  expect([await next, begun.mock.calls.length]).toEqual([0, 1]);
});

test("a job that is cancelled while FFmpeg loads doesn't load it again", async () => {
  loadForever();
  const abort = new AbortController();
  const job = withSharedFfmpeg(async () => {}, { signal: abort.signal });
  await vi.waitFor(() => expect(liveInstances.size).toBe(1));
  abort.abort("cancelled");
  terminateFFmpeg();
  await expect(job).rejects.toBe("cancelled");
  await new Promise(setImmediate);
  expect(liveInstances.size).toBe(0);
});

test("a timeout ends only the instance that hangs", async () => {
  const [shared, own] = [await getFFmpeg(), new FfmpegInstance()];
  await own.load(FFMPEG_CONFIG);
  const hang = (instance: FfmpegInstance) =>
    withFfmpegTimeout(new Promise(() => {}), "exec", { instance, timeoutMs: 1 });
  await expect(hang(own)).rejects.toThrow("ffmpeg exec timeout (1ms)");
  expect([own.loaded, shared.loaded]).toEqual([false, true]);
  await expect(hang(shared)).rejects.toThrow();
  expect([shared.loaded, (await getFFmpeg()).loaded]).toEqual([false, true]);
});

test("an instance survives more commands than its stack holds", async () => {
  const instance = await getFFmpeg();
  for (let command = 0; command < 100; command++)
    expect(await instance.exec(["-i", "missing", "out"])).toBe(1);
});

test("a command that keeps its input's times does not make the next one keep them", async () => {
  const instance = await getFFmpeg();
  const times: string[] = [];
  instance.onLog((line) => times.push(...(/pts_time:(\d+)/.exec(line)?.slice(1) ?? [])));
  const command = argv("-f lavfi -i nullsrc=s=16x16,setpts=PTS+5/TB -vf showinfo -frames:v 1 -f null -");
  await instance.exec(["-copyts", ...command]);
  await instance.exec(command);
  expect([...new Set(times)]).toEqual(["5", "0"]);
});
