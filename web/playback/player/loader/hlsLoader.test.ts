// @vitest-environment jsdom
import Hls, { type LoaderConfiguration, type LoaderContext } from "hls.js";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { resetPlaybackAuth, setActivePlaybackScope } from "../../../api/playbackAuth";
import { abortAllHlsLoads, HlsLoader, prefetchHlsSource, registerAudioBridgeSink } from "./hlsLoader";

let requests: string[];
let respond: (init: RequestInit) => Response | Promise<Response>;

beforeEach(() => {
  vi.useFakeTimers();
  requests = [];
  respond = () => new Response("body");
  vi.stubGlobal("fetch", async (url: string, init: RequestInit) => {
    requests.push(`${url.split("/").at(-1)} ${init.cache}`);
    return respond(init);
  });
});
afterEach(() => {
  abortAllHlsLoads();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function load(url: string, startPosition = 0) {
  const loader = new HlsLoader({ startPosition });
  const outcomes: string[] = [];
  const loadPolicy = Hls.DefaultConfig.fragLoadPolicy.default;
  loader.load({ url } as LoaderContext, { loadPolicy, timeout: 120_000 } as LoaderConfiguration, {
    onSuccess: () => outcomes.push("loaded"),
    onError: ({ code }) => outcomes.push(`error ${code}`),
    onTimeout: () => outcomes.push("timeout"),
  });
  await vi.advanceTimersByTimeAsync(0);
  return { loader, outcomes };
}

test("a master playlist prefetches the first files, which later loaders take over while they are fresh", async () => {
  const base = "/dam/ada/clip/hls/clear/";
  await load(`${base}master.m3u8`);
  expect(requests.splice(0)).toEqual([
    "master.m3u8 no-cache",
    "stream.m3u8 no-cache",
    "init.mp4 default",
    "segment_0.m4s default",
  ]);
  expect((await load(`${base}init.mp4`)).outcomes).toEqual(["loaded"]);
  expect(requests).toEqual([]);
  await vi.advanceTimersByTimeAsync(15_001);
  await load(`${base}stream.m3u8`);
  expect(requests.splice(0)).toEqual(["stream.m3u8 no-cache"]);

  await load(`${base}master.m3u8`);
  await load("/dam/ada/other/hls/clear/master.m3u8", 30);
  expect(requests.join()).not.toContain("segment_0");
});

test("a player that is set up later takes over the whole start of its file", async () => {
  const base = "/dam/ada/early/hls/clear/";
  prefetchHlsSource(`${base}master.m3u8`, true);
  expect(requests.splice(0)).toHaveLength(4);
  for (const name of ["master.m3u8", "stream.m3u8", "init.mp4", "segment_0.m4s"]) {
    expect((await load(base + name)).outcomes).toEqual(["loaded"]);
  }
  expect(requests).toEqual([]);
});

test("a prefetch that failed during an outage isn't taken over after it", async () => {
  const base = "/dam/ada/away/hls/clear/";
  respond = () => new Response("", { status: 503 });
  await load(`${base}master.m3u8`);
  respond = () => new Response("body");
  expect((await load(`${base}init.mp4`)).outcomes).toEqual(["loaded"]);
});

test("a refused segment is requested once more past the cache", async () => {
  respond = () => new Response("", { status: 403 });
  expect((await load("/dam/a/segment_4.m4s")).outcomes).toEqual(["error 403"]);
  expect(requests).toEqual(["segment_4.m4s default", "segment_4.m4s reload"]);
});

test.each([
  ["segment_4.m4s", "loaded"],
  ["stream.m3u8", "loaded"],
  ["forensic/7/index.m3u8", "error 403"],
])("a refusal renews the cookie: %s ends with %s", async (name, outcome) => {
  setActivePlaybackScope({ kind: "viewer", roomId: "7" });
  const claims = btoa(JSON.stringify({ scope: "/", exp: Date.now() / 1000 + 900 }));
  const token = `head.${claims}.new`;
  vi.stubGlobal("fetch", async (url: string, { headers }: RequestInit) => {
    if (url.endsWith("/dam/playback-cookie")) return Response.json({ token, resourcePaths: ["/*"] });
    const isRenewed = new Headers(headers).get("authorization") === `Bearer ${token}`;
    return new Response("", { status: isRenewed ? 200 : 403 });
  });
  expect((await load(`/${name}`)).outcomes).toEqual([outcome]);
  resetPlaybackAuth();
});

test("a body that stalls times out, and an aborted request reports nothing", async () => {
  respond = () => Object.assign(new Response(), { arrayBuffer: () => new Promise(() => {}) });
  const [stalled, aborted] = [await load("/a.m4s"), await load("/b.m4s")];
  aborted.loader.abort();
  await vi.advanceTimersByTimeAsync(119_000);
  expect(stalled.outcomes).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([stalled.outcomes, aborted.outcomes, aborted.loader.stats.aborted]).toEqual([["timeout"], [], true]);
});

test("a change of source leaves the loaders of other players alone", async () => {
  let answer = (_response: Response) => {};
  respond = () => new Promise<Response>((resolve) => (answer = resolve));
  const { outcomes } = await load("/preview.m4s");
  abortAllHlsLoads();
  answer(new Response("body"));
  await vi.advanceTimersByTimeAsync(0);
  expect(outcomes).toEqual(["loaded"]);
});

test("a connection without a response is given up after 10 s, whoever began the request", async () => {
  const refusals = [new Response("", { status: 403 })];
  respond = () => refusals.pop() ?? new Promise<Response>(() => {});
  const refused = await load("/refused.m4s");
  const base = "/dam/ada/dead/hls/clear/";
  prefetchHlsSource(`${base}master.m3u8`, true);
  await vi.advanceTimersByTimeAsync(9000);
  const prefetched = await load(`${base}init.mp4`);
  expect([refused.outcomes, prefetched.outcomes]).toEqual([[], []]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([refused.outcomes, prefetched.outcomes]).toEqual([["timeout"], ["timeout"]]);
});

test("a failing audio sink disturbs neither the others nor the load", async () => {
  const onSegment = vi.fn(() => {
    throw new Error("broken");
  });
  const removers = [1, 2].map(() => registerAudioBridgeSink({ matches: () => true, onSegment }));
  const { loader, outcomes } = await load("/a.m4s");
  for (const remove of removers) remove();
  loader.destroy();
  expect([outcomes, onSegment.mock.calls.length, loader.stats.aborted]).toEqual([["loaded"], 2, false]);
});
