// @vitest-environment jsdom
import Hls, { type BufferAppendingData, type ErrorData, type Fragment } from "hls.js";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fragmentedTestFilm } from "../../../local/media/testFilm";
import { mixpanelService } from "../../analytics/service";
import { getMediaOffset } from "../sync/timeMapping";
import { LICENSE_FAILED_TEXT, LICENSE_REFUSED_TEXT } from "./drm/license";
import { UNPROTECTED_SCREEN_TEXT } from "./errorLadder";
import { HlsPort, type HlsPortCallbacks } from "./hlsPort";

const { KEY_SYSTEM_LICENSE_REQUEST_FAILED, KEY_SYSTEM_STATUS_OUTPUT_RESTRICTED } = Hls.ErrorDetails;
const refusedLicense = { details: KEY_SYSTEM_LICENSE_REQUEST_FAILED, response: { url: "", code: 403 } };
const drmConfig = { widevine: { licenseUrl: "l" } };
const film = await fragmentedTestFilm({ seconds: 1 });
const muxed = {
  segment: new Uint8Array(film.segment),
  init: { data: new Uint8Array(film.init) } as Fragment,
};
const startOf = (startPTS: number) => ({ video: { startPTS } }) as Fragment["elementaryStreams"];
let steps: string[];
let port: HlsPort;

beforeEach(() => {
  vi.useFakeTimers();
  steps = [];
  vi.spyOn(Hls.prototype, "attachMedia").mockImplementation(() => void steps.push("attach"));
  const callbacks: Partial<HlsPortCallbacks> = {
    onFatalError: (message, cause) => steps.push(cause ?? message),
    onRequestRecreate: () => steps.push("open anew"),
    onRequestCookieReissue() {},
    onReceivedMediaChange() {},
    getCurrentManifestUrl: () => "a.m3u8",
    getErrorContext: () => ({ roomId: "7" }),
  };
  port = new HlsPort(callbacks as HlsPortCallbacks);
});
afterEach(() => {
  port.destroy();
  vi.useRealTimers();
});

function openProtected(name: string, setMediaKeys: () => Promise<unknown>) {
  const video = Object.assign(document.createElement("video"), { mediaKeys: {}, setMediaKeys });
  port.whenAttached(port.create(video, { drmConfig }).generation, () => steps.push(`load ${name}`));
}

test("a protected source loads only after the element's old keys are gone, unless it was replaced", async () => {
  const clear = () => new Promise((resolve) => setTimeout(resolve, 100));
  openProtected("first", clear);
  openProtected("second", clear);
  expect([steps, port.hasPendingDrmAttach]).toEqual([[], true]);
  await vi.advanceTimersByTimeAsync(100);
  expect([steps, port.hasPendingDrmAttach]).toEqual([["attach", "load second"], false]);
});

test("keys that cannot be cleared end in an error", async () => {
  const track = vi.spyOn(mixpanelService, "track").mockReturnValue();
  openProtected("first", () => Promise.reject(new Error("in use")));
  await vi.advanceTimersByTimeAsync(1000);
  expect([steps, port.instance]).toEqual([["Playback error."], null]);
  expect(track.mock.calls[0]?.[1]).toMatchObject({ error: "mediaKeysClearFailed", drmSystems: ["widevine"] });
});

function failKey(hls: Hls, error: Partial<ErrorData>) {
  const common = { type: Hls.ErrorTypes.KEY_SYSTEM_ERROR, fatal: true, error: new Error("") };
  hls.trigger(Hls.Events.ERROR, { ...common, ...error } as ErrorData);
}

test("a license that expires in the middle of a film is renewed without a word to the viewer", async () => {
  const { hls } = port.create(document.createElement("video"), { drmConfig });
  steps.length = 0;
  failKey(hls, { details: Hls.ErrorDetails.KEY_SYSTEM_NO_KEYS });
  await vi.advanceTimersByTimeAsync(3000);
  expect(steps).toEqual(["open anew"]);
});

// Widevine's first request brings only a certificate, and of two keys one may be refused.
test.each<[rule: string, error: Partial<ErrorData>, text: string]>([
  ["the next is refused", refusedLicense, LICENSE_REFUSED_TEXT],
  ["its key stays restricted", { details: KEY_SYSTEM_STATUS_OUTPUT_RESTRICTED }, UNPROTECTED_SCREEN_TEXT],
])("when a license request succeeds but %s, the viewer is told in the end", async (_rule, error, text) => {
  vi.spyOn(mixpanelService, "track").mockReturnValue();
  for (let players = 0; players < 10 && !steps.includes(text); players++) {
    const { hls } = port.create(document.createElement("video"), { drmConfig });
    const request = Object.assign(new EventTarget(), { status: 200, getResponseHeader: () => null });
    (hls.config.licenseXhrSetup as unknown as (request: EventTarget) => void)(request);
    request.dispatchEvent(new Event("loadend"));
    failKey(hls, error);
    await vi.advanceTimersByTimeAsync(3000);
  }
  expect(steps).toContain(text);
});

test("a license server that doesn't respond is told to the viewer, too", async () => {
  vi.spyOn(mixpanelService, "track").mockReturnValue();
  const proxyTimeoutMs = 120_000;
  for (let players = 0; players < 3 && !steps.includes(LICENSE_FAILED_TEXT); players++) {
    const { hls } = port.create(document.createElement("video"), { drmConfig });
    // hls.js repeats the request once.
    for (const request of [new XMLHttpRequest(), new XMLHttpRequest()]) {
      (hls.config.licenseXhrSetup as unknown as (request: XMLHttpRequest) => void)(request);
      await vi.advanceTimersByTimeAsync(request.timeout || proxyTimeoutMs);
    }
    failKey(hls, { details: KEY_SYSTEM_LICENSE_REQUEST_FAILED });
    await vi.advanceTimersByTimeAsync(3000);
  }
  expect(steps).toContain(LICENSE_FAILED_TEXT);
});

test.each<[string, number, Partial<BufferAppendingData>, Partial<Fragment>]>([
  ["a later video start", 0.0833, {}, { elementaryStreams: startOf(4.0833) }],
  ["a rounding difference", 0, {}, { elementaryStreams: startOf(4.0003) }],
  ["a playlist that starts elsewhere", 0, {}, { elementaryStreams: startOf(5.2) }],
  // Its B-frames put the first frame two frames after the start of the audio.
  ["muxed fMP4", 0.08, { type: "audiovideo", offset: 4, data: muxed.segment }, { initSegment: muxed.init }],
])("a channel's first fragment with %s gives the offset %s", (_name, offset, append, facts) => {
  const video = document.createElement("video");
  video.dataset.frameRate = "25";
  const { hls } = port.create(video, { measureMediaOffset: true });
  vi.spyOn(hls, "media", "get").mockReturnValue(video);
  const frag = { type: "main", sn: 2, level: 0, start: 4.01, elementaryStreams: {}, ...facts };
  // Only the port's own listeners, which are the last: hls.js knows no such fragment.
  const { FRAG_LOADING, BUFFER_APPENDING, FRAG_PARSED } = Hls.Events;
  for (const event of [FRAG_LOADING, BUFFER_APPENDING, FRAG_PARSED]) {
    const listener = hls.listeners(event).at(-1) as ((name: string, data: object) => void) | undefined;
    listener?.(event, { frag, ...append });
  }
  expect(getMediaOffset(video)).toBeCloseTo(offset, 4);
});
