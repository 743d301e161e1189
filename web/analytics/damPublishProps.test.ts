import { expect, test } from "vitest";
import {
  damPublishAnalyticsProps,
  damPublishAnalyticsPropsWithCache,
  rememberPlaybackMode,
  rememberSourceMedia,
  rememberStorageOwners,
  selectedSourceAnalyticsProps,
} from "./damPublishProps";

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

test("adds what the upload found out about a file to its publish, for the latest 200 files", () => {
  rememberStorageOwners([{ s3Key: "k1", isCustomerBucket: true }]);
  rememberPlaybackMode(["k1", "k1", ""], "direct-playback");
  rememberSourceMedia("k1", { sourceContainer: "mov", sourceFps: 25 });
  const props = () =>
    damPublishAnalyticsPropsWithCache({ damType: "local", assetId: "k1", name: "Cut.MP4", roomId: 7 });
  expect(props()).toMatchObject({
    delivery: "progressive",
    storage: "customer",
    sourceFps: 25,
    sourceContainer: "mov",
    roomId: "7",
  });
  for (let file = 0; file < 199; file += 1) rememberSourceMedia(`other-${file}`, { sourceFps: 30 });
  rememberSourceMedia("k1", { sourceFps: 50 });
  rememberSourceMedia("one more", { sourceFps: 30 });
  expect(props()).toMatchObject({ sourceFps: 50, sourceContainer: "mp4" });
  for (let file = 0; file < 200; file += 1) rememberSourceMedia(`newer-${file}`, { sourceFps: 30 });
  expect(props()).not.toHaveProperty("sourceFps");
});

test.each([
  [undefined, {}],
  [{ type: "window" }, { pipeline: "webrtc", sourceKind: "desktop-window" }],
  [{ type: "screenshare" }, { pipeline: "buffered-screenshare", sourceKind: "buffered-screen" }],
  [
    { type: "miris", mirisAssetUuid: "u" },
    { pipeline: "miris", sourceKind: "miris-asset", assetId: "u" },
  ],
  [
    { type: "dam", damFile: { damType: "mediapackage", sourceDamType: "box", assetId: "mp-1" } },
    { pipeline: "mediapackage", sourceKind: "cloud-box", assetId: "mp-1" },
  ],
])("picked source %o", (source, expected) => expect(selectedSourceAnalyticsProps(source)).toEqual(expected));
