// @vitest-environment jsdom
import workerPath from "hls.js/dist/hls.worker.js?url";
import { expect, test, vi } from "vitest";
import { startDemuxer } from "./startDemuxer";

test("one worker is started and handed over once; any other worker is created as ever", () => {
  const created: string[] = [];
  class FakeWorker {
    constructor(url: string) {
      created.push(url);
    }
  }
  vi.stubGlobal("Worker", FakeWorker);
  startDemuxer();
  startDemuxer();
  const url = new URL(workerPath, window.location.href).href;
  const create = (of: string) => new window.Worker(of);
  expect([create("/other.js"), create(url)].every((one) => one instanceof FakeWorker)).toBe(true);
  expect(created).toEqual([url, "/other.js"]);
  expect(window.Worker).toBe(FakeWorker);
});
