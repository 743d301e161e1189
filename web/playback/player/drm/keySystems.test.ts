// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import type { Platform } from "../../../platform/platform";
import { blocksProtectedPlayback, FAIRPLAY_MSE_STORAGE_KEY, usesFairplayMse } from "./keySystems";

afterEach(() => void vi.unstubAllGlobals());

test.each<[Platform, facts: string, isBlocked: boolean]>([
  ["meet", "", true],
  ["meet", "safari", false],
  ["meet", "safari failed", true],
  ["teams", "safari", true],
  ["zoom", "", false],
  ["zoom", "mobile", true],
  ["web", "mobile failed", false],
])("%s (%s) blocks protected playback: %s", (platform, facts, isBlocked) => {
  const has = (fact: string) => facts.includes(fact);
  const context = {
    isSafariBrowser: has("safari"),
    isMobile: has("mobile"),
    drmKeySystemFailed: has("failed"),
  };
  expect(blocksProtectedPlayback({ platform, ...context })).toBe(isBlocked);
});

test("Safari plays FairPlay through hls.js, except for a channel outside a frame or after opting out", () => {
  const drmConfig = { fairplay: { licenseUrl: "l", certificateUrl: "c" } };
  const uses = () =>
    ["local", "mediamtx", "mediapackage"].map((damType) => usesFairplayMse({ damType, drmConfig }));
  vi.stubGlobal("MediaSource", class {});
  expect(uses()).toEqual([false, false, false]);
  vi.stubGlobal("WebKitMediaKeys", class {});
  expect(uses()).toEqual([true, true, false]);
  localStorage.setItem(FAIRPLAY_MSE_STORAGE_KEY, "0");
  expect(uses()).toEqual([false, false, false]);
});
