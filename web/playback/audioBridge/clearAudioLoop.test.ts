// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { opusInitSegment, PartCutter } from "../../../local/mediaServer/fragments";
import { LiveRendition } from "../../../local/mediaServer/liveRendition";
import { startClearAudioLoop } from "./clearAudioLoop";
import {
  clearAudioPlaylistUrl,
  nextBlockingPosition,
  parseLowLatencyPlaylist,
  selectClearAudioFetches,
} from "./lowLatencyPlaylist";
import { createPdtClock, pdtMediaClock } from "./pdtClock";

test("counts a gap in the media sequence, and knows the next part of the open segment", () => {
  const playlist = parseLowLatencyPlaylist(`#EXTM3U
#EXT-X-MEDIA-SEQUENCE:7
#EXT-X-MAP:URI="init.mp4"
#EXT-X-GAP
gap.mp4
#EXT-X-PROGRAM-DATE-TIME:2026-01-01T00:00:01.500Z
whole.mp4
#EXT-X-PART:DURATION=0.2,URI="a.mp4"
#EXT-X-PART:DURATION=0.2,URI="b.mp4"`);
  expect(playlist).toEqual({
    initUri: "init.mp4",
    segments: [
      { msn: 8, uri: "whole.mp4", pdtMs: Date.UTC(2026, 0, 1, 0, 0, 1, 500), parts: [] },
      { msn: 9, parts: ["a.mp4", "b.mp4"] },
    ],
  });
  expect(nextBlockingPosition(playlist)).toEqual({ msn: 9, part: 2 });

  const progress = { uris: new Set<string>(), msns: new Set<number>(), lastMsn: -1, started: false };
  const uris = () => selectClearAudioFetches(playlist, progress).map(({ uri }) => uri);
  expect(uris()).toEqual(["a.mp4", "b.mp4"]);
  // Its parts were fetched before it was listed whole.
  Object.assign(progress, { started: true, uris: new Set(["a.mp4"]), msns: new Set([8]), lastMsn: 8 });
  expect(uris()).toEqual(["b.mp4"]);
});

test("only a FairPlay manifest has clear audio beside it", () => {
  const folder = "/mediamtx/r/1.2.3.4/drm-hls/s1/";
  expect(clearAudioPlaylistUrl(`${folder}fp-index.m3u8?cookieCheck=1`)).toBe(`${folder}au-index.m3u8`);
  expect(clearAudioPlaylistUrl(`${folder}index.m3u8`)).toBeNull();
});

/** The loop against the media server's own rendition; tests run it tick by tick. */
function openLoop(isVideoProgressing = (): boolean => true) {
  const rendition = new LiveRendition({ name: "audio", startedAt: () => Date.UTC(2026, 0, 1) });
  rendition.setInit(opusInitSegment());
  const cutter = new PartCutter(48_000, (part) => rendition.add(part));
  let time = 0;
  const send = (seconds: number) => {
    for (const end = time + seconds * 48_000; time < end; time += 960)
      cutter.add({ time, isKey: true, data: Buffer.from([1]) });
  };
  const server = { isMissing: false, isDead: false, delayMs: 0, requests: [] as string[] };
  const pdtClock = createPdtClock();
  const seen = { fed: [] as string[], states: [] as string[] };
  const loop = startClearAudioLoop({
    playlistUrl: "/drm-hls/s1/au-index.m3u8",
    pdtClock,
    autoStart: false,
    isVideoProgressing,
    feed: (_bytes, url) => void seen.fed.push(url.split("/").at(-1) ?? ""),
    onNoAudio: (reason) => seen.states.push(reason),
    onAudioReturned: () => seen.states.push("returned"),
    async fetch(input, init) {
      const url = new URL(String(input));
      server.requests.push(url.search);
      if (server.isDead) {
        await new Promise((_, reject) =>
          init?.signal?.addEventListener("abort", () => reject(new Error("aborted"))),
        );
      }
      if (server.delayMs) await new Promise((resolve) => setTimeout(resolve, server.delayMs));
      if (server.isMissing) return new Response(null, { status: 404 });
      const name = url.pathname.split("/").at(-1) ?? "";
      const body = name.endsWith(".m3u8")
        ? await rendition.playlist({ sequence: 0, part: 0 })
        : rendition.file(name);
      return new Response(typeof body === "string" ? body : body && Uint8Array.from(body), {
        status: body ? 200 : 404,
      });
    },
  });
  return { loop, server, seen, send, pdtClock };
}

test("it starts at the live edge, fetches each part once, and dates the audio", async () => {
  const { loop, server, seen, send, pdtClock } = openLoop();
  send(2.1);
  await loop.tick();
  expect(seen.fed).toHaveLength(3);
  expect(seen.fed[0]).toBe("audio_init.mp4");
  send(1);
  await loop.tick();
  expect(new Set(seen.fed).size).toBe(seen.fed.length);
  expect(server.requests.filter(Boolean)).toEqual([expect.stringMatching(/_HLS_msn=\d+&_HLS_part=\d+/)]);

  const video = document.createElement("video");
  const clock = pdtMediaClock(video, pdtClock, () => Date.UTC(2026, 0, 1, 0, 0, 10));
  expect(clock()).toBeCloseTo(10, 2);
});

test("a slow connection keeps up with live", async () => {
  vi.useFakeTimers();
  const { loop, server, seen, send } = openLoop();
  send(2.1);
  await loop.tick();
  send(1);
  server.delayMs = 200;
  void loop.tick();
  await vi.advanceTimersByTimeAsync(2 * server.delayMs);
  expect(seen.fed.at(-1)).toBe("audio_3_1.mp4");
  vi.useRealTimers();
});

test("a connection without a response is given up after 10 s", async () => {
  vi.useFakeTimers();
  const { loop, server } = openLoop();
  server.isDead = true;
  const outcome = vi.fn();
  loop.tick().catch(outcome);
  await vi.advanceTimersByTimeAsync(9000);
  expect(outcome).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(outcome).toHaveBeenCalled();
  vi.useRealTimers();
});

test("a playlist that stays missing while the video plays means no audio, until it comes back", async () => {
  vi.spyOn(console, "info").mockReturnValue();
  let isProgressing = false;
  const { loop, server, seen, send } = openLoop(() => isProgressing);
  server.isMissing = true;
  const missFiveTimes = async () => {
    for (let miss = 0; miss < 5; miss++) await loop.tick().catch(() => {});
  };
  await missFiveTimes();
  expect(seen.states).toEqual([]);
  isProgressing = true;
  await missFiveTimes();
  server.isMissing = false;
  send(2.1);
  await loop.tick();
  expect(seen.states).toEqual(["no-rendition", "returned"]);
});
