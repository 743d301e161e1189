/*
 * Checks how the source of a publish becomes analytics properties, for stored assets, picked
 * sources and the desktop app's own streams. Most cases are tables of an input and its full
 * expected result. The cache test depends on the order of its calls, because what is remembered is
 * kept between them, and the last test replaces the desktop bridge and the clock to count status
 * readings.
 */
import { expect, test, vi } from "vitest";
import type { StreamingStatus } from "../../src/shared/streamingStatus";
import {
  damPublishAnalyticsProps,
  damPublishAnalyticsPropsWithCache,
  rememberPlaybackMode,
  rememberSourceMedia,
  rememberStorageOwners,
  selectedSourceAnalyticsProps,
} from "./damPublishProps";
import { isDrmAsset, isDrmAssetRecord } from "./drmAssets";
import { containerOf } from "./fileExtension";
import { makeNativePublishPropsRefresher, nativePublishAnalyticsProps } from "./nativePublishProps";

// `toEqual` compares the whole result, so an extra property with a value fails the case. A channel
// is described by where its file came from if `sourceDamType` is known; without it the
// `sourceAssetId` is dropped too. A local upload names itself as its source.
test.each([
  [
    "a channel fed from cloud storage",
    { damType: "mediapackage", assetId: "mp-1", sourceDamType: "frameio", sourceAssetId: "fio-9" },
    {
      pipeline: "mediapackage",
      delivery: "hls",
      sourceKind: "cloud-frameio",
      assetId: "mp-1",
      damType: "mediapackage",
      sourceDamType: "frameio",
      sourceAssetId: "fio-9",
      mediaPackageChannelId: "mp-1",
    },
  ],
  [
    "a channel of unknown origin",
    { damType: "mediapackage", assetId: "mp-1", sourceAssetId: "x" },
    {
      pipeline: "mediapackage",
      delivery: "hls",
      sourceKind: "mediapackage-channel",
      assetId: "mp-1",
      damType: "mediapackage",
      mediaPackageChannelId: "mp-1",
    },
  ],
  [
    "a local upload is its own source",
    { damType: "local", assetId: "k1", playbackMode: "direct-playback", drm: false },
    {
      pipeline: "s3",
      delivery: "progressive",
      sourceKind: "local-upload",
      drm: false,
      assetId: "k1",
      damType: "local",
      playbackMode: "direct-playback",
      sourceDamType: "local",
      sourceAssetId: "k1",
    },
  ],
  [
    "a buffered screenshare",
    { damType: "mediamtx", assetId: "m" },
    {
      pipeline: "buffered-screenshare",
      delivery: "ll-hls",
      sourceKind: "buffered-screen",
      assetId: "m",
      damType: "mediamtx",
    },
  ],
])("%s", (_case, input, expected) => expect(damPublishAnalyticsProps(input)).toEqual(expected));

test("what the upload learned of a file is on its publish; the 201st file pushes out the oldest", () => {
  rememberStorageOwners([{ s3Key: "k1", isCustomerBucket: true }]);
  rememberPlaybackMode(["k1", "k1", ""], "direct-playback");
  rememberSourceMedia("k1", { sourceContainer: "mov", sourceFps: 25 });
  // A function, so that the remembered values are looked up again at each check.
  const props = () =>
    damPublishAnalyticsPropsWithCache({ damType: "local", assetId: "k1", name: "Cut.MP4", roomId: 7 });
  expect(props()).toMatchObject({
    delivery: "progressive",
    storage: "customer",
    sourceFps: 25,
    sourceContainer: "mov",
    roomId: "7",
  });
  // With k1 this makes 200 remembered files, which is as many as are kept.
  for (let file = 0; file < 199; file += 1) rememberSourceMedia(`other-${file}`, { sourceFps: 30 });
  // Writing k1 again makes it the newest, so the next file pushes out another one. It also
  // replaces the whole entry: the remembered "mov" is gone, and the container comes from the name
  // Cut.MP4.
  rememberSourceMedia("k1", { sourceFps: 50 });
  rememberSourceMedia("one more", { sourceFps: 30 });
  expect(props()).toMatchObject({ sourceFps: 50, sourceContainer: "mp4" });
  // 200 newer files leave no room for k1.
  for (let file = 0; file < 200; file += 1) rememberSourceMedia(`newer-${file}`, { sourceFps: 30 });
  expect(props()).not.toHaveProperty("sourceFps");
});

// A picked channel is told by its origin: `sourceDamType` "box" gives "cloud-box", while the
// pipeline stays that of the channel.
test.each([
  [undefined, {}],
  [{ type: "window" }, { pipeline: "webrtc", sourceKind: "desktop-window" }],
  [
    { type: "miris", mirisAssetUuid: "u" },
    { pipeline: "miris", sourceKind: "miris-asset", assetId: "u" },
  ],
  [
    { type: "dam", damFile: { damType: "mediapackage", sourceDamType: "box", assetId: "mp-1" } },
    { pipeline: "mediapackage", sourceKind: "cloud-box", assetId: "mp-1" },
  ],
])("picked source %o", (source, expected) => expect(selectedSourceAnalyticsProps(source)).toEqual(expected));

test("protected files are told by their channel, others by the choice", () => {
  expect(isDrmAsset("mp-drm-1")).toBe(true);
  // The choice alone protects nothing when there is no asset.
  expect(isDrmAsset(null, true)).toBe(false);
  // For a channel the id decides, so `drmOn` is ignored here, whereas the box file below follows
  // it.
  expect(isDrmAssetRecord({ damType: "mediapackage", assetId: "mp-1", drmOn: true })).toBe(false);
  expect(isDrmAssetRecord({ damType: "mediamtx", assetId: "m", drmOn: true })).toBe(false);
  expect(isDrmAssetRecord({ damType: "box", assetId: "b", drmOn: true })).toBe(true);
});

// The prober's list can name several containers. The file's extension picks one if it is in the
// list, whatever its case; otherwise the first name is taken. With no list the extension is used,
// without trailing spaces.
test.each([
  ["mov,mp4,m4a", "/a/Clip.MP4", "mp4"],
  ["mov,mp4,m4a", "/a/Clip.mkv", "mov"],
  [undefined, "/a/Clip.mkv ", "mkv"],
])("container %s of %s is %s", (container, path, expected) =>
  expect(containerOf(container, path)).toBe(expected),
);

/**
 * Container, codec and bitrate are filled in so that the test can show they are left out for a
 * screen.
 */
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

// An output rate of 0 is kept as `fps` but gives no `outputFps`. The 750,000 bits per second also
// appear as the text "0.75Mbps".
test("a screen has no file's properties", () => {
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

// 30 does not count as following a file of 29.97, so the status is read seven times in all, and
// the last reading is still used.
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
  // The promise is not awaited yet: the waits between readings pass only when the fake timers are
  // run below, so awaiting here would hang.
  const refreshed = makeNativePublishPropsRefresher({ roomId: "7" })?.();
  await vi.runAllTimersAsync();
  expect(await refreshed).toMatchObject({ sourceKind: "desktop-file", outputFps: fps });
  expect(getStatus).toHaveBeenCalledTimes(readings);
  vi.unstubAllGlobals();
});
