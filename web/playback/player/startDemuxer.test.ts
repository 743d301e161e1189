// @vitest-environment jsdom
import workerPath from "hls.js/dist/hls.worker.js?url";
import { beforeEach, expect, test, vi } from "vitest";
import { startDemuxer } from "./startDemuxer";

const url = new URL(workerPath, window.location.href).href;
const create = (of: string) => new window.Worker(of);
const created: string[] = [];
let latest: FakeWorker | undefined;

class FakeWorker {
  onerror: (() => void) | null = null;

  constructor(of: string) {
    created.push(of);
    latest = this;
  }
}

beforeEach(() => {
  created.length = 0;
  vi.stubGlobal("Worker", FakeWorker);
});

test("one worker is started and handed over once; any other worker is created as ever", () => {
  startDemuxer();
  startDemuxer();
  expect([create("/other.js"), create(url)].every((one) => one instanceof FakeWorker)).toBe(true);
  expect(created).toEqual([url, "/other.js"]);
  expect(window.Worker).toBe(FakeWorker);
});

test("a worker that failed to load is not handed over", () => {
  startDemuxer();
  const failed = latest;
  failed?.onerror?.();
  expect(create(url)).not.toBe(failed);
  expect(created).toEqual([url, url]);
});
