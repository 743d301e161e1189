// @vitest-environment jsdom
import Hls from "hls.js";
import { expect, test, vi } from "vitest";
import { bufferedConfig } from "./hlsConfig";

const GROWING = `#EXTM3U
#EXT-X-TARGETDURATION:2
${Array.from({ length: 30 }, (_, number) => `#EXTINF:2,\n${number}.m4s`).join("\n")}
`;

test.each([0, 403, 503])("a growing film asks again for a segment after status %i", async (status) => {
  vi.useFakeTimers();
  const segments: string[] = [];
  vi.stubGlobal("fetch", async (url: string) => {
    if (url.endsWith(".m3u8")) return new Response(GROWING);
    segments.push(url.split("/").at(-1) ?? "");
    if (status === 0) throw new TypeError("Failed to fetch");
    return new Response("", { status });
  });
  const config = bufferedConfig({ backBufferLength: 30, startPosition: 0 });
  const hls = new Hls({ ...config, enableWorker: false, startFragPrefetch: true });
  hls.loadSource("https://show.example/stream.m3u8");
  await vi.advanceTimersByTimeAsync(2500);
  hls.destroy();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  expect(new Set(segments)).toEqual(new Set(["0.m4s"]));
});
