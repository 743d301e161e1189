// @vitest-environment jsdom
import Hls, { type ErrorData } from "hls.js";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ErrorLadder, type FailingPlayer } from "./errorLadder";

const { ErrorDetails: Detail, ErrorTypes: Type } = Hls;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const media = (details = Detail.BUFFER_APPEND_ERROR) => ({ type: Type.MEDIA_ERROR, details });
const network = (code: number, details = Detail.FRAG_LOAD_ERROR) => ({
  type: Type.NETWORK_ERROR,
  details,
  response: { url: "", code },
});
const keySystem = (details: ErrorData["details"]) => ({ type: Type.KEY_SYSTEM_ERROR, details });

/** A player that started at 10 s and stands at 15.7 s. `fail` returns all that follows within `thenMs`. */
function player({ lowLatency = false, forensic = false } = {}) {
  const calls: string[] = [];
  const tracked: string[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args].join(" "));
  const hls = {
    config: { startPosition: lowLatency ? -1 : 10 },
    startLoad: note("start"),
    stopLoad: note("stop"),
    loadSource: note("reload"),
    swapAudioCodec: note("swap"),
    recoverMediaError: note("recover"),
  };
  const video = { readyState: 4, currentTime: 15.7 };
  const ladder = new ErrorLadder({
    onFatalError: (message, cause) => note("show")(cause ?? message),
    onDrmKeySystemFailed: note("no-key-system"),
    onSourceGone: note("gone"),
    onRequestCookieReissue: note("cookie"),
    onRequestRecreate: note("recreate"),
    teardownInstance: note("teardown"),
    getCurrentManifestUrl: () => "a.m3u8",
    trackError: (detail, type) => tracked.push(`${detail} ${type}`),
    snapshotMediaState: () => ({}),
  });
  function fail(error: Partial<ErrorData>, thenMs = 3000) {
    ladder.handle(
      { hls, video, isLowLatency: lowLatency, forensic } as unknown as FailingPlayer,
      { fatal: true, ...error } as ErrorData,
    );
    vi.advanceTimersByTime(thenMs);
    return calls.splice(0).join(", ");
  }
  return { ladder, video, tracked, fail };
}

test.each<[rule: string, error: Partial<ErrorData>, expected: string]>([
  ["a non-fatal error is left to hls.js", { ...network(500), fatal: false }, ""],
  ["a network retry resumes where the element stands", network(500), "reload a.m3u8, start 15.7"],
  ["a refusal renews the cookie first", network(403), "cookie a.m3u8, reload a.m3u8, start 15.7"],
  [
    "an aborted request keeps the source",
    { ...network(0), error: new DOMException("", "AbortError") },
    "start 15.7",
  ],
  ["a garbled playlist restarts loading", network(200, Detail.LEVEL_PARSING_ERROR), "start 15.7"],
  [
    "a missing key system is final, and says so",
    keySystem(Detail.KEY_SYSTEM_NO_ACCESS),
    "show This device can't play protected content. Try another browser or device., no-key-system keySystemNoAccess, teardown",
  ],
  [
    "a key that the device refuses has its own text",
    keySystem(Detail.KEY_SYSTEM_SESSION_UPDATE_FAILED),
    "show This device can't play protected content. Try another browser or device., teardown",
  ],
  [
    "a key that was given up with its player is no fault of the device",
    { ...keySystem(Detail.KEY_SYSTEM_SESSION_UPDATE_FAILED), error: new DOMException("", "AbortError") },
    "teardown",
  ],
])("%s", (_rule, error, expected) => expect(player().fail(error)).toBe(expected));

test("media errors in quick succession climb the ladder; slower ones stay on its first rung", () => {
  const [quick, slow] = [player(), player()];
  expect([1, 2, 3].map(() => quick.fail(media(Detail.BUFFER_ADD_CODEC_ERROR), 1000))).toEqual([
    "recover",
    "swap, recover",
    "show This video format isn't supported by your browser., teardown",
  ]);
  expect([1, 2, 3].map(() => slow.fail(media(), 4000))).toEqual(["recover", "recover", "recover"]);
});

test("a reset re-creates the player at most every 15 s", () => {
  const { fail } = player();
  const outcomes = [1, 2, 3].map(() => fail(media(Detail.MEDIA_SOURCE_REQUIRES_RESET), 10_000));
  expect(outcomes).toEqual(["recreate", "recover", "recreate"]);
});

test.each([
  [403, "cookie a.m3u8, ", "This protected video could not be licensed for this device."],
  [503, "", "The protected video could not be unlocked. Check your connection and try again."],
])("a license is requested again until every node must know the viewer (%i)", (code, cookie, text) => {
  const { fail } = player();
  const failure = { ...keySystem(Detail.KEY_SYSTEM_LICENSE_REQUEST_FAILED), response: { url: "", code } };
  expect([0, 3, 6, 9, 12].map(() => fail(failure))).toEqual([
    ...Array(4).fill(`${cookie}recreate`),
    `${cookie}show ${text}, teardown`,
  ]);
  expect(fail(failure), "after a press on Retry").toBe(`${cookie}recreate`);
});

test("a service that is renewed again gets the same time for the license", () => {
  const { fail } = player();
  const refused = {
    ...keySystem(Detail.KEY_SYSTEM_LICENSE_REQUEST_FAILED),
    response: { url: "", code: 403 },
  };
  for (const _restart of [1, 2]) {
    fail(network(503, Detail.LEVEL_LOAD_ERROR));
    expect(fail(refused, 20_000)).toBe("cookie a.m3u8, recreate");
  }
});

test("a license server that fails slowly is told to the viewer, too", () => {
  const { fail } = player();
  const failure = keySystem(Detail.KEY_SYSTEM_LICENSE_REQUEST_FAILED);
  expect(fail(failure, 30_000)).toBe("recreate");
  expect(fail(failure)).toMatch(/^show The protected video could not be unlocked/);
});

test("a key that a new monitor restricts is tried once more, then the viewer reads why", () => {
  const { fail } = player();
  const restricted = keySystem(Detail.KEY_SYSTEM_STATUS_OUTPUT_RESTRICTED);
  expect([fail(restricted), fail(restricted)]).toEqual([
    "recreate",
    "show The connected screen doesn't support copy protection., teardown",
  ]);
});

test("a key that was restricted for a moment leaves the license server its time", () => {
  const { fail } = player();
  expect(fail(keySystem(Detail.KEY_SYSTEM_STATUS_OUTPUT_RESTRICTED), 13_000)).toBe("recreate");
  expect(fail(keySystem(Detail.KEY_SYSTEM_LICENSE_REQUEST_FAILED))).toBe("recreate");
});

test("network errors are shown after 15 s without a fragment, and reported once; loading is still tried", () => {
  const { ladder, video, tracked, fail } = player();
  const retry = "reload a.m3u8, start 15.7";
  expect(fail(network(500), 10_000)).toBe(retry);
  ladder.noteFragmentLoaded();
  // The reload has emptied the element: the position must survive further retries.
  Object.assign(video, { readyState: 0, currentTime: 0 });
  const shown = "stop, show Playback error.";
  expect([1, 2, 3].map(() => fail(network(500), 8000))).toEqual([retry, retry, shown]);
  expect(tracked).toEqual(["fragLoadError network"]);
  expect(fail(network(500), 10_000)).toBe(`${shown}, ${retry}`);
});

test("a growing film plays on while its playlist can't be refreshed, and fails only once nothing is left", () => {
  const { video, fail } = player();
  const away = network(503, Detail.LEVEL_LOAD_ERROR);
  expect([1, 2, 3, 4].map(() => fail(away, 6000))).toEqual(Array(4).fill("start 15.7"));
  video.readyState = 2;
  expect(fail(away, 10_000)).toBe("stop, show Playback error., reload a.m3u8, start 15.7");
});

test("a forensic manifest is waited for, however long it takes to make", () => {
  const { video, fail } = player({ lowLatency: true, forensic: true });
  Object.assign(video, { readyState: 0, currentTime: 0 });
  const outcomes = [1, 2, 3, 4].map(() => fail(network(404, Detail.MANIFEST_LOAD_ERROR), 8000));
  expect(outcomes).toEqual(Array(4).fill("reload a.m3u8, start -1"));
  expect(fail(network(500, Detail.MANIFEST_LOAD_ERROR))).toBe("stop, show Playback error.");
});

test("a screenshare has ended only when one restart brings no fragment either", () => {
  const { ladder, fail } = player({ lowLatency: true });
  expect(fail(network(404), 4000)).toBe("stop, start");
  ladder.noteFragmentLoaded();
  expect([fail(network(404), 4000), fail(network(404), 4000)]).toEqual(["stop, start", "stop, gone"]);
});
