import { afterEach, expect, test, vi } from "vitest";
import { ffmpegFaults } from "../../../local/media/nodeFfmpeg";
import { loadCoreFile } from "./coreFile";
import { FfmpegInstance } from "./FfmpegInstance";

afterEach(() => {
  delete ffmpegFaults.load;
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Sends a byte every `everyMs`, `count` times, and then ends or goes silent. */
function serveCore(everyMs: number, count: number, { isSilentAfter = false } = {}) {
  const fetch = vi.fn(async (_url: string, { signal }: RequestInit) => {
    const body = new ReadableStream({
      start(controller) {
        signal?.addEventListener("abort", () => controller.error(signal.reason));
        for (let part = 1; part <= count; part++)
          setTimeout(() => controller.enqueue(new Uint8Array(1)), part * everyMs);
        if (!isSilentAfter) setTimeout(() => controller.close(), count * everyMs + 1);
      },
    });
    return new Response(body);
  });
  vi.stubGlobal("fetch", fetch);
  return fetch;
}

test("all instances share one download, however long it takes; one that stalls is given up", async () => {
  vi.useFakeTimers();
  const stalling = serveCore(20_000, 2, { isSilentAfter: true });
  const failed = loadCoreFile("/core.wasm");
  await vi.advanceTimersByTimeAsync(70_000);
  expect(await failed).toBe("/core.wasm");
  expect(stalling).toHaveBeenCalledOnce();

  const slow = serveCore(20_000, 10);
  const urls = Promise.all([loadCoreFile("/core.wasm"), loadCoreFile("/core.wasm")]);
  await vi.advanceTimersByTimeAsync(200_001);
  const [first = "", second] = await urls;
  expect(first).toMatch(/^blob:/);
  expect([second, await loadCoreFile("/core.wasm")]).toEqual([first, first]);
  expect(slow).toHaveBeenCalledOnce();
});

test("a core that does not start with the script of a newer build is downloaded once more", async () => {
  const fetch = serveCore(0, 1);
  const revoke = vi.spyOn(URL, "revokeObjectURL");
  ffmpegFaults.load = () => Promise.reject(new Error("LinkError"));
  const load = () => new FfmpegInstance().load({ ffmpegCoreModuleURL: "/former.wasm" });
  for (let attempt = 0; attempt < 3; attempt++) await expect(load()).rejects.toThrow("LinkError");
  delete ffmpegFaults.load;
  await load();
  expect(fetch).toHaveBeenCalledTimes(2);
  expect(revoke).toHaveBeenCalledOnce();
});
