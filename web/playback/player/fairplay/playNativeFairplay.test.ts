// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sharedStore } from "../../../stores/sharedStore";
import { mutedAtom } from "../../../stores/viewerSound";
import { DAMClient } from "../../sync/damClient";
import { damPlaybackStateAtom } from "../../sync/playbackState";
import { watchSystemPauses } from "../../sync/systemPause";
import { declaredFrameRate } from "../../sync/timeMapping";
import { LICENSE_FAILED_TEXT, LICENSE_REFUSED_TEXT } from "../drm/license";
import { PLAYBACK_ERROR_TEXT } from "../errorLadder";
import { playNativeFairplay } from "./playNativeFairplay";
import { isDrivenByNativeFairplay } from "./webkitElement";

const KID = "01234567-89ab-cdef-0123-456789abcdef";
const utf16 = (text: string) => new Uint8Array(Buffer.from(text, "utf16le"));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

interface Options {
  /** The responses to the license requests, in order: a status, with an "e" when the body is empty. */
  licenses?: string[];
  certificateStatus?: number;
  device?: string;
  damType?: string;
  /** The room plays. */
  playing?: boolean;
}

/** Safari's element and key interface, in a room that is paused at 12 s. The element's last film had 50 fps. */
async function safari({
  licenses = [],
  certificateStatus = 200,
  device = "Macintosh",
  damType = "local",
  playing = false,
}: Options) {
  const seen = {
    licenseUrls: [] as string[],
    sessions: [] as Uint8Array[],
    updates: 0,
    mediaKeys: 0,
    shown: 0,
    isIgnored: false,
    loads: 0,
    error: "",
  };
  vi.stubGlobal("navigator", { userAgent: device });
  vi.stubGlobal("fetch", async (url: string) => {
    if (url.startsWith("/certificate")) return new Response("CE", { status: certificateStatus });
    const response = licenses[seen.licenseUrls.push(url) - 1] ?? "500";
    return new Response(response.endsWith("e") ? "" : "license", { status: Number.parseInt(response, 10) });
  });
  class MediaKeys {
    readonly number = ++seen.mediaKeys;
    createSession(_type: string, data: Uint8Array) {
      seen.sessions.push(data);
      const session = Object.assign(new EventTarget(), { update: () => seen.updates++ });
      setTimeout(() =>
        session.dispatchEvent(Object.assign(new Event("webkitkeymessage"), { message: "challenge" })),
      );
      return session;
    }
  }
  vi.stubGlobal("WebKitMediaKeys", MediaKeys);

  const video = document.createElement("video");
  video.dataset.frameRate = "50";
  const set = (state: object) => {
    for (const [name, value] of Object.entries(state))
      Object.defineProperty(video, name, { value, configurable: true });
  };
  set({
    play: async () => set({ paused: false }),
    pause: () => set({ paused: true }),
    load: () => set({ readyState: 0 }),
    webkitSetMediaKeys: (webkitKeys: unknown) => set({ webkitKeys }),
  });
  const load = () => {
    seen.loads++;
    queueMicrotask(() => video.dispatchEvent(new Event("loadstart")));
  };
  Object.defineProperty(video, "src", { set: load });

  const path = new AbortController();
  const client = new DAMClient({ roomId: "7" });
  await playNativeFairplay(video, "/a.m3u8", path.signal, {
    client,
    context: { roomId: "7", damType, assetId: "a" },
    fairplay: { licenseUrl: "l", certificateUrl: "/certificate" },
    shouldBePlaying: () => playing,
    startPosition: () => 12,
    ignoreElementEvents() {
      seen.isIgnored = true;
      return () => {
        seen.isIgnored = false;
      };
    },
    onShown: () => seen.shown++,
    onError(message) {
      seen.error = message;
    },
    onKeySystemFailed() {},
  });
  const fire = (type: string, fields = {}) => video.dispatchEvent(Object.assign(new Event(type), fields));
  const needKey = (uri = `skd://${KID}`) => fire("webkitneedkey", { initData: utf16(uri) });
  return { video, client, seen, set, fire, needKey, end: () => path.abort() };
}

test.each<[licenses: string[], afterMs: number, error: string]>([
  [["200"], 0, ""],
  [["403", "200"], 20_000, ""],
  [["403", "200e"], 20_000, LICENSE_REFUSED_TEXT],
  [["500", "500"], 2000, LICENSE_FAILED_TEXT],
])("license responses %s settle after %d ms", async (licenses, afterMs, error) => {
  const { seen, needKey } = await safari({ licenses });
  needKey();
  needKey();
  if (afterMs > 0) {
    await vi.advanceTimersByTimeAsync(afterMs - 10);
    expect(seen).toMatchObject({ licenseUrls: { length: 1 }, updates: 0, error: "" });
  }
  await vi.advanceTimersByTimeAsync(20);
  expect(seen).toMatchObject({ updates: error ? 0 : 1, error });
  needKey();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen.licenseUrls).toEqual(
    licenses.map(() => `/api/v1/drm/license?url=l&room=7&kid=${KID.replaceAll("-", "")}`),
  );
});

test("without a key id the content id names the key, and goes into the session data", async () => {
  const { seen, needKey } = await safari({ licenses: ["200"] });
  needKey("skd://ab:x");
  await vi.advanceTimersByTimeAsync(10);
  expect(seen.licenseUrls).toEqual(["/api/v1/drm/license?url=l&room=7"]);
  expect([...(seen.sessions[0] ?? [])]).toEqual([
    ...utf16("skd://ab:x"),
    4,
    0,
    0,
    0,
    97,
    0,
    98,
    0,
    2,
    0,
    0,
    0,
    67,
    69,
  ]);
});

test("the frame rate of the element's last film is forgotten", async () => {
  const { video } = await safari({ device: "iPhone" });
  expect(declaredFrameRate(video)).toBeNull();
});

test("an error page is no certificate", async () => {
  const { seen } = await safari({ certificateStatus: 404 });
  expect(seen).toMatchObject({ loads: 0, error: LICENSE_FAILED_TEXT });
});

test.each(["iPhone", "Macintosh"])("on %s, a reloaded film gets its key again", async (device) => {
  const { seen, set, fire, needKey } = await safari({ device, licenses: ["200", "200", "200"] });
  for (const number of [1, 2, 3]) {
    needKey();
    needKey();
    await vi.advanceTimersByTimeAsync(10);
    needKey();
    expect(seen).toMatchObject({ licenseUrls: { length: number }, updates: number });
    set({ error: { code: 3 } });
    fire("error");
    await vi.advanceTimersByTimeAsync(3000);
  }
});

test("a license request that a reload interrupts neither holds up nor fails the next", async () => {
  const { video, seen, needKey } = await safari({ licenses: ["500", "500", "500", "200"] });
  for (const number of [1, 2, 3, 4]) {
    video.src = "/a.m3u8";
    await vi.advanceTimersByTimeAsync(10);
    needKey();
    await vi.advanceTimersByTimeAsync(10);
    expect(seen.licenseUrls).toHaveLength(number);
  }
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen).toMatchObject({ licenseUrls: { length: 4 }, updates: 1, error: "" });
});

test("requests nothing more after its end, and leaves the element clean", async () => {
  const { video, seen, set, needKey, end } = await safari({ licenses: ["500", "200"] });
  needKey();
  await vi.advanceTimersByTimeAsync(10);
  set({ readyState: 4 });
  expect([isDrivenByNativeFairplay(video), seen.isIgnored]).toEqual([true, true]);
  end();
  expect([isDrivenByNativeFairplay(video), seen.isIgnored, video.readyState]).toEqual([false, false, 0]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen).toMatchObject({ licenseUrls: { length: 1 }, updates: 0, error: "" });
});

test("Safari shows the file only once it rests at the room's position", async () => {
  const { video, seen, set, fire } = await safari({});
  set({ readyState: 4 });
  fire("playing");
  expect([video.currentTime, seen.shown]).toEqual([12, 0]);
  fire("seeked");
  expect([video.paused, seen.shown]).toEqual([true, 1]);
  expect(sharedStore.get(damPlaybackStateAtom)).toMatchObject({ isBuffering: false, isPlaying: false });
});

test.each([
  ["a screenshare goes on at once", "mediamtx", [false, true]],
  ["a file goes on once it has followed the room", "local", [true, false]],
])("when the system pauses the element, %s, without its sound", async (_rule, damType, expected) => {
  const { video, set, fire } = await safari({ damType, playing: true });
  const stopWatching = watchSystemPauses(video);
  set({ readyState: 4 });
  sharedStore.set(mutedAtom, false);
  fire("playing");
  fire("seeked");
  fire("playing");
  video.pause();
  fire("timeupdate");
  fire("pause");
  expect([video.paused, video.muted]).toEqual(expected);
  fire("canplay");
  expect([video.paused, video.muted]).toEqual([false, true]);
  window.dispatchEvent(new Event("touchend"));
  expect(sharedStore.get(mutedAtom), "a touch brings the sound back").toBe(false);
  stopWatching();
});

test.each<[rule: string, Options, code: number, reloads: number, mediaKeys: number]>([
  ["Safari reloads five times after a decode error, the last time with new keys", {}, 3, 5, 1],
  ["Safari reloads a source that never had data 15 times", {}, 4, 15, 0],
  ["Safari reloads nothing after a network error", {}, 2, 0, 0],
  ["iOS reloads a screenshare", { device: "iPhone", damType: "mediamtx" }, 3, 15, 0],
  ["iOS reloads a file like Safari", { device: "iPhone" }, 3, 5, 1],
])("%s, then offers a retry", async (_rule, options, code, reloads, mediaKeys) => {
  const { seen, set, fire } = await safari(options);
  set({ error: { code } });
  for (let error = 0; error < 20; error++) {
    fire("error");
    await vi.advanceTimersByTimeAsync(3000);
  }
  expect(seen).toMatchObject({ loads: 1 + reloads, mediaKeys, error: PLAYBACK_ERROR_TEXT });
});
