// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import type { DamMetadata } from "../../realtime/events/files";
import { mergeManifestUrls, selectManifestUrls } from "./manifestUrls";

afterEach(() => void vi.unstubAllGlobals());

const both = (url: string) => ({ high: url, low: url });
const drmConfig = { fairplay: { licenseUrl: "l", certificateUrl: "c" } };

test.each<
  [rule: string, isSafari: boolean, file: Partial<DamMetadata>, url: string, fairplayPending: boolean]
>([
  [
    "only Safari takes the FairPlay manifest",
    false,
    { drmConfig, fairplayManifestUrl: "fp" },
    "plain",
    false,
  ],
  ["Safari takes the FairPlay manifest", true, { drmConfig, fairplayManifestUrl: "fp" }, "fp", false],
  ["Safari waits for it", true, { drmConfig }, "plain", true],
  ["a clear file needs none", true, { fairplayManifestUrl: "fp" }, "plain", false],
  ["the preview is for Google Meet only", false, { previewManifestUrl: "preview" }, "plain", false],
])("%s", (_rule, isSafari, file, url, fairplayPending) => {
  if (isSafari) vi.stubGlobal("WebKitMediaKeys", class {});
  const choice = selectManifestUrls({ assetId: "a", manifestUrls: both("plain"), ...file });
  const useFairplay = url === "fp";
  expect(choice).toEqual({ manifestUrls: both(url), usePreview: false, useFairplay, fairplayPending });
});

test.each([
  ["/a/enc/pr/stream.m3u8?t=1", "/a/enc/master.m3u8?t=2", "/a/enc/pr/stream.m3u8?t=2"],
  ["/a/enc/manifest.m3u8?t=1", "/a/enc/pr/manifest.m3u8?t=2", "/a/enc/manifest.m3u8?t=2"],
  ["/a/enc/pr/stream.m3u8", "/b/enc/master.m3u8", "/b/enc/master.m3u8"],
])("%s refreshed by %s is %s", (current, fresh, merged) => {
  expect(mergeManifestUrls(both(current), both(fresh))).toEqual(both(merged));
});
