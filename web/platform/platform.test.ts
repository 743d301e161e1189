// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import {
  detectPlatform,
  getDeviceType,
  getOperatingSystem,
  IN_MEETING_PLATFORMS,
  isTeamsHost,
  isVolumeFixed,
  resolvePlatform,
  supportsOpusInMp4,
  withHostPlatformParams,
} from "./platform";
import { buildLoginRedirectUrl } from "./routePaths";

afterEach(() => vi.unstubAllGlobals());

test.each<[address: string, globals: string[], platform: string]>([
  ["/home", [], "web"],
  ["/teams/meeting/1", [], "teams"],
  ["/workspaces/dreamteams/members", [], "web"],
  ["/web/meeting/teams-weekly", [], "web"],
  ["/zoom/meeting/1", ["microsoftTeams"], "teams"],
  ["/home?meet_sdk=", [], "web"],
  ["/home?meet_sdk=1", ["zoomSdk"], "meet"],
  ["/zoom", ["desktopAPI"], "zoom"],
  ["/home", ["desktopAPI"], "desktop"],
])("%s with %j runs on %s", (address, globals, platform) => {
  window.history.replaceState(null, "", address);
  for (const name of globals) vi.stubGlobal(name, {});
  expect(detectPlatform()).toBe(platform);
});

test.each([...IN_MEETING_PLATFORMS])("the sign-in page of %s is seen to run there", (platform) => {
  const signIn = buildLoginRedirectUrl(platform, { pathname: "/", search: "" });
  window.history.replaceState(null, "", signIn);
  expect(detectPlatform()).toBe(platform);
});

test.each([
  ["https://teams.microsoft.com/v2", true],
  ["https://studio.sharepoint.com/x", true],
  ["https://notteams.microsoft.com.example/", false],
  ["", false],
])("%s is a Teams host: %s", (url, isHost) => expect(isTeamsHost(url)).toBe(isHost));

test.each([
  [
    "an iPad that presents itself as a Mac",
    "Macintosh; Intel Mac OS X 10_15",
    "MacIntel",
    "macOS",
    "desktop",
  ],
  ["an Android phone on Linux", "Linux; Android 14; Pixel 8) Mobile", "Linux armv8l", "Android", "mobile"],
  ["an Android tablet", "Linux; Android 14; Tab S9)", "Linux armv8l", "Android", "tablet"],
  ["a Chromebook", "X11; CrOS x86_64", "Linux x86_64", "Linux", "desktop"],
])("%s", (_name, userAgent, platform, system, device) => {
  vi.stubGlobal("navigator", { userAgent, platform, maxTouchPoints: 5 });
  expect([getOperatingSystem(), getDeviceType()]).toEqual([system, device]);
});

test("a tab opened from a meeting client stays with it", () => {
  expect(resolvePlatform("web", "zoom")).toBe("zoom");
  expect(resolvePlatform("desktop", "zoom")).toBe("desktop");
  expect(withHostPlatformParams("/a?b=1", "zoom", "u/1")).toBe(
    "/a?b=1&hostPlatform=zoom&platformUserId=u%2F1",
  );
  expect(withHostPlatformParams("/a", "desktop")).toBe("/a");
});

test.each([
  ["Safari's spelling", "Opus", true],
  ["everybody else's", "opus", true],
  ["neither", "mp4a", false],
])("Opus in MP4 is played by a browser that knows %s", (_name, known, isPlayed) => {
  vi.stubGlobal("ManagedMediaSource", { isTypeSupported: (type: string) => type.includes(`"${known}"`) });
  expect(supportsOpusInMp4()).toBe(isPlayed);
});

test("an iPad, whose browser ignores a new volume, is known by that", () => {
  expect(isVolumeFixed()).toBe(false);
  const setting = vi.spyOn(HTMLMediaElement.prototype, "volume", "set").mockImplementation(() => {});
  expect(isVolumeFixed()).toBe(true);
  setting.mockRestore();
});
