import { expect, test } from "vitest";
import { resolvePlaybackDuration } from "./playbackDuration";

test.each<[string, Partial<Parameters<typeof resolvePlaybackDuration>[0]>, number]>([
  ["an element's padding is cut off", { videoDuration: 61 }, 60.5],
  ["a complete playlist wins", { videoDuration: 58 }, 58],
  ["a growing one does not", { videoDuration: 20, isVODMode: false }, 60],
  ["a complete channel is as long as it is served", { damType: "mediapackage", servedDuration: 95 }, 95],
])("%s", (_name, sources, duration) => {
  const usual = { damType: "local", isVODMode: true, serverDuration: 60, videoDuration: 0, mpPlaylist: [] };
  expect(resolvePlaybackDuration({ ...usual, ...sources })).toBe(duration);
});
