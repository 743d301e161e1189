import { afterEach, expect, test } from "vitest";
import { liveInstances } from "../../../local/media/nodeFfmpeg";
import { FFMPEG_CONFIG, FfmpegInstance } from "./FfmpegInstance";
import { argv } from "./ffmpegArgs";
import {
  FFmpegLoadCancelledError,
  getFFmpeg,
  preloadFFmpeg,
  terminateFFmpeg,
  withFfmpegTimeout,
  withSharedFfmpeg,
} from "./sharedFfmpeg";

afterEach(() => {
  terminateFFmpeg();
  expect(liveInstances.size).toBe(0);
});

test("callers share one load, which terminating cancels", async () => {
  const loads = Promise.allSettled([getFFmpeg(), getFFmpeg(), preloadFFmpeg()]);
  expect(liveInstances.size).toBe(1);
  terminateFFmpeg();
  const cancelled = { status: "rejected", reason: new FFmpegLoadCancelledError() };
  expect(await loads).toEqual([cancelled, cancelled, { status: "fulfilled" }]);
});

test("a failed job retires the instance, but lets a running job finish on it", async () => {
  const retired = await getFFmpeg();
  const failing = withSharedFfmpeg(() => Promise.reject(new Error("bad file"))).catch(() => {});
  const exitCode = await withSharedFfmpeg(async (instance) => {
    await failing;
    expect(await getFFmpeg()).not.toBe(retired);
    return instance.exec(["-version"]);
  });
  expect([exitCode, retired.loaded]).toEqual([0, false]);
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
