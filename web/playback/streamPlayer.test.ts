// @vitest-environment jsdom
import Hls, { type FragLoadedData, type Level, type ManifestParsedData } from "hls.js";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { apiClient } from "../api/client";
import { resetPlaybackAuth } from "../api/playbackAuth";
import { testRefusal } from "../api/testRefusal";
import { connectWebSocket } from "../realtime/socket";
import { testSocket } from "../realtime/testSocket";
import * as fairplay from "./player/fairplay/playNativeFairplay";
import { INITIAL_PLAYER_STATE, StreamPlayer } from "./streamPlayer";
import { DAMClient, type DAMStreamData } from "./sync/damClient";
import { getMediaOffset, setMediaOffset } from "./sync/timeMapping";

vi.mock("socket.io-client", () => import("../realtime/testSocket"));

let loaded: string[];
const players: StreamPlayer[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  loaded = [];
  vi.spyOn(Hls, "isSupported").mockReturnValue(true);
  vi.spyOn(Hls.prototype, "attachMedia").mockReturnValue();
  vi.spyOn(Hls.prototype, "loadSource").mockImplementation((url) => void loaded.push(url));
  vi.spyOn(HTMLMediaElement.prototype, "load").mockReturnValue();
  vi.spyOn(apiClient, "post").mockResolvedValue({ data: { expiresAt: 0, resourcePaths: [] } } as never);
});
afterEach(() => {
  for (const player of players.splice(0)) player.dispose();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const urlsOf = (assetId: string) => ({ high: `/dam/u/${assetId}.m3u8`, low: "" });
const fileClient = (data: DAMStreamData = {}) =>
  new DAMClient({
    roomId: "7;x",
    assetId: "a",
    damType: "local",
    duration: 60,
    manifestUrls: urlsOf("a"),
    ...data,
  });

function mount(client: DAMClient, position = 0) {
  const state = { ...INITIAL_PLAYER_STATE };
  const video = document.createElement("video");
  const player = new StreamPlayer(client, {
    meetingId: "m",
    roomPlayhead: () => ({ position, playing: true }),
    onChange: (change) => Object.assign(state, change),
    ignoreElementEvents: () => undefined,
    onVideoHasData() {},
    onReceivedMediaChange() {},
    onSourceReplaced() {},
  });
  players.push(player);
  const open = () => {
    player.open(video, client.getStream()?.manifestUrl ?? "");
    return player.port.instance;
  };
  return { player, video, state, open, hls: open() };
}

test.each([
  ["a film starts at the room's position", 30, 0, 30],
  ["a film starts short of its very end", 59.9, 0, 59.75],
  ["an element that the engine has placed stays there", 30, 31, 31],
])("%s", (_rule, roomPosition, elementTime, expected) => {
  const { hls, video } = mount(fileClient(), roomPosition);
  video.currentTime = elementTime;
  // Only the player's own listener, which is the last.
  hls?.listeners(Hls.Events.MANIFEST_PARSED).at(-1)?.(Hls.Events.MANIFEST_PARSED, {} as ManifestParsedData);
  expect([hls?.config.startPosition, video.currentTime]).toEqual([expected, expected]);
});

test.each([
  ["MediaSource", false, null],
  ["ManagedMediaSource", true, "Stream is taking too long to respond."],
])("with only a %s, a new URL keeps the instance: %s", async (mediaSource, isKept, error) => {
  vi.stubGlobal(mediaSource, class {});
  const client = fileClient();
  const { hls, open, state, video } = mount(client);
  await pass();
  expect(open()).toBe(hls);
  setMediaOffset(video, 0.08);
  client.updateStream({ assetId: "b", manifestUrls: urlsOf("b") });
  expect([open() === hls, getMediaOffset(video)]).toEqual([isKept, 0]);
  await pass(10_000);
  expect([loaded, state.generation, state.error]).toEqual([["/dam/u/a.m3u8", "/dam/u/b.m3u8"], 2, error]);
});

test("a browser without a media source, such as an older iPhone's, says that it can't play a file", () => {
  vi.spyOn(Hls, "isSupported").mockReturnValue(false);
  const { state } = mount(fileClient());
  expect(state.error).toBe("This video format isn't supported by your browser.");
});

test("a channel that is sealed keeps its player, which loads the end with the next playlist", () => {
  const windowed = (query: string) => ({ high: `/out/v1/c/index.m3u8?${query}`, low: "" });
  const client = fileClient({ damType: "mediapackage", manifestUrls: windowed("start=5") });
  const { hls, open, state, player } = mount(client);
  const level = { url: ["http://localhost/out/v1/c/stream.m3u8?start=5"] };
  vi.spyOn(hls as Hls, "levels", "get").mockReturnValue([level as Level]);
  state.shown = true;
  client.updateStream({ manifestUrls: windowed("start=5&end=9") });
  expect([open() === hls, state.shown]).toEqual([true, true]);
  expect(level.url).toEqual(["http://localhost/out/v1/c/stream.m3u8?start=5&end=9"]);
  player.retry();
  expect(player.port.instance).not.toBe(hls);
});

test("a first frame that arrives while the room's URLs are refreshed is shown", () => {
  const { player, video, state, open } = mount(fileClient());
  player.closePath();
  video.dispatchEvent(new Event("loadeddata"));
  open();
  expect(state.shown).toBe(true);
});

test("direct playback gives the element the URL, and names the room safely", async () => {
  const { hls, video, player } = mount(fileClient({ mode: "direct-playback" }), 30);
  await pass();
  expect(video.currentTime).toBe(30);
  expect([hls, video.getAttribute("src"), document.cookie]).toEqual([
    null,
    "/dam/u/a.m3u8?tsvr=7%3Bx",
    "x-room-id=7%3Bx",
  ]);
  player.closePath();
  expect(video.getAttribute("src")).toBeNull();
});

test("a directly played file whose media cookie was replaced goes on with a new one", async () => {
  onTestFinished(resetPlaybackAuth);
  const grant = { expiresAt: Date.now() + 3_600_000, resourcePaths: ["/dam/*"] };
  const mint = vi.mocked(apiClient.post).mockResolvedValue({ data: grant } as never);
  const client = fileClient({ mode: "direct-playback" });
  const { video, state, player, open } = mount(client, 30);
  await pass();
  const switchTo = async (assetId: string) => {
    client.updateStream({ assetId, manifestUrls: urlsOf(assetId) });
    open();
    await pass();
  };
  const fail = async () => {
    mint.mockClear();
    video.currentTime = 0;
    video.dispatchEvent(new Event("error"));
    await pass();
    return [mint.mock.calls.length, video.hasAttribute("src"), state.error];
  };
  expect(await fail()).toEqual([1, true, null]);
  expect(video.currentTime, "where the room is").toBe(30);
  expect(await fail()).toEqual([0, true, "Playback error."]);
  player.retry();
  await pass();
  expect(await fail()).toEqual([1, true, null]);
  await switchTo("b");
  expect(await fail(), "the next file").toEqual([1, true, null]);
  await switchTo("c");
  video.dispatchEvent(new Event("error"));
  await switchTo("d");
  expect(await fail(), "a file that replaced a failing one").toEqual([1, true, null]);
});

test.each([
  ["has given up", 5000],
  ["is still being opened without a cookie", 50],
])("a directly played film that %s when the event channel is back goes on", async (_state, outageMs) => {
  onTestFinished(resetPlaybackAuth);
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(Math, "random").mockReturnValue(0);
  let hasCookie = true;
  vi.mocked(apiClient.post).mockImplementation(async () => {
    if (!testSocket().connected) throw testRefusal(404);
    hasCookie = true;
    return { data: { expiresAt: Date.now() + 3_600_000, resourcePaths: ["/dam/*"] } } as never;
  });
  connectWebSocket("iris");
  testSocket().open("first");
  const { video, state } = mount(fileClient({ mode: "direct-playback" }));
  const setError = (error: object | null) =>
    Object.defineProperty(video, "error", { value: error, configurable: true });
  const fail = () => {
    setError({ code: 4 });
    video.dispatchEvent(new Event("error"));
  };
  let loading: ReturnType<typeof setTimeout> | undefined;
  video.load = () => {
    setError(null);
    clearTimeout(loading);
    if (video.hasAttribute("src") && !hasCookie) loading = setTimeout(fail, 100);
  };
  await pass();

  testSocket().lose();
  hasCookie = false;
  fail();
  await pass(outageMs);
  testSocket().open("second");
  await pass(2000);
  expect([video.error, video.hasAttribute("src"), state.error]).toEqual([null, true, null]);
});

test("a film whose license was refused without the event channel goes on once that is back", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  connectWebSocket("iris");
  testSocket().open("first");
  const { player, state } = mount(fileClient());
  testSocket().lose();
  const refusal = {
    type: Hls.ErrorTypes.KEY_SYSTEM_ERROR,
    details: Hls.ErrorDetails.KEY_SYSTEM_LICENSE_REQUEST_FAILED,
    fatal: true,
    error: new Error("403"),
  };
  for (const _attempt of [1, 2, 3, 4, 5]) {
    player.port.instance?.trigger(Hls.Events.ERROR, refusal);
    await pass(3000);
  }
  expect(state.errorCause).toContain("could not be unlocked");
  testSocket().open("second");
  await pass(2000);
  expect([state.error, player.port.instance === null]).toEqual([null, false]);
});

test.each<[state: string, happened: ("onShown" | "onError" | "noteRecovered")[], openings: number]>([
  ["waits for its license", [], 2],
  ["plays", ["onShown"], 1],
  ["has given up", ["onShown", "onError"], 2],
  ["has played on after an error", ["onShown", "onError", "noteRecovered"], 1],
])("Safari's own player %s when the event channel is back", async (_state, happened, openings) => {
  vi.stubGlobal("WebKitMediaKeys", class {});
  const play = vi.spyOn(fairplay, "playNativeFairplay").mockClear().mockResolvedValue();
  connectWebSocket("iris");
  testSocket().open("first");
  const { player } = mount(fileClient({ drmConfig: { fairplay: { licenseUrl: "l", certificateUrl: "c" } } }));
  testSocket().lose();
  for (const event of happened) {
    if (event === "noteRecovered") player.noteRecovered();
    else play.mock.calls[0]?.[3][event]("Playback error.");
  }
  testSocket().open("second");
  await pass(2000);
  expect(play).toHaveBeenCalledTimes(openings);
});

test("an error that was shown goes when the media come again, also while the room is paused", () => {
  const { hls, state } = mount(fileClient());
  state.error = "Playback error.";
  hls?.listeners(Hls.Events.FRAG_LOADED).at(-1)?.(Hls.Events.FRAG_LOADED, {} as FragLoadedData);
  expect(state.error).toBeNull();
});
