import { expect, test, vi } from "vitest";
import type { StreamingStatus } from "../../src/shared/streamingStatus";
import { makeNativePublishPropsRefresher, nativePublishAnalyticsProps } from "./nativePublishProps";

const screen: StreamingStatus = {
  source: {
    video: {
      type: "screen",
      container: "x",
      codec: "x",
      width: 1280,
      height: 720,
      sourceFps: 60,
      bitrate: 5,
    },
  },
  output: { video: { width: 1280, fps: 0, bitrate: 750_000 }, audio: { enabled: false, codec: "opus" } },
};

test("describes a screen without the properties of a file", () => {
  expect(nativePublishAnalyticsProps(screen, { roomId: "7", sourceType: "" })).toEqual({
    pipeline: "webrtc",
    delivery: "webrtc",
    sourceKind: "desktop-screen",
    drm: false,
    sourceWidth: 1280,
    sourceHeight: 720,
    sourceFps: 60,
    outputWidth: 1280,
    outputBitrate: 750_000,
    fps: 0,
    resolution: "HD",
    bitRate: "0.75Mbps",
    hasAudio: false,
    roomId: "7",
  });
});

test.each([
  ["at once when the encoder follows the file", 29.97, 1],
  ["after six more readings when it never does", 30, 7],
])("a file's start is described %s", async (_case, fps, readings) => {
  vi.useFakeTimers();
  const getStatus = vi.fn(async () => ({
    source: { video: { type: "file", sourceFps: 29.97 } },
    output: { video: { fps } },
  }));
  vi.stubGlobal("window", { desktopAPI: { streaming: { getStatus } } });
  const refreshed = makeNativePublishPropsRefresher({ roomId: "7" })?.();
  await vi.runAllTimersAsync();
  expect(await refreshed).toMatchObject({ sourceKind: "desktop-file", outputFps: fps });
  expect(getStatus).toHaveBeenCalledTimes(readings);
  vi.unstubAllGlobals();
});
