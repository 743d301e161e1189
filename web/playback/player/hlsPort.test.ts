// @vitest-environment jsdom
import Hls, { type FragLoadingData, type FragParsedData } from "hls.js";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { mixpanelService } from "../../analytics/service";
import { getMediaOffset } from "../sync/timeMapping";
import { HlsPort, type HlsPortCallbacks } from "./hlsPort";

const drmConfig = { widevine: { licenseUrl: "l" } };
let steps: string[];
let port: HlsPort;

beforeEach(() => {
  vi.useFakeTimers();
  steps = [];
  vi.spyOn(Hls.prototype, "attachMedia").mockImplementation(() => void steps.push("attach"));
  const callbacks: Partial<HlsPortCallbacks> = {
    onFatalError: (message) => steps.push(message),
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

test.each([
  [4.0833, 0.0833],
  [4.0003, 0],
  [5.2, 0],
])("a channel's fragment at 4 s whose video starts at %s s gives the offset %s", (startPTS, offset) => {
  const video = document.createElement("video");
  video.dataset.frameRate = "25";
  const { hls } = port.create(video, { measureMediaOffset: true });
  vi.spyOn(hls, "media", "get").mockReturnValue(video);
  const frag = { type: "main", sn: 2, level: 0, start: 4.01, elementaryStreams: { video: { startPTS } } };
  // Only the port's own listeners, which are the last: hls.js knows no such fragment.
  hls.listeners(Hls.Events.FRAG_LOADING).at(-1)?.(Hls.Events.FRAG_LOADING, { frag } as FragLoadingData);
  hls.listeners(Hls.Events.FRAG_PARSED).at(-1)?.(Hls.Events.FRAG_PARSED, { frag } as FragParsedData);
  expect(getMediaOffset(video)).toBeCloseTo(offset, 4);
});
