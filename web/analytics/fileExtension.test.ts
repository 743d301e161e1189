import { expect, test } from "vitest";
import { containerOf } from "./fileExtension";

test.each([
  ["mov,mp4,m4a", "/a/Clip.MP4", "mp4"],
  ["mov,mp4,m4a", "/a/Clip.mkv", "mov"],
  [undefined, "/a/Clip.mkv ", "mkv"],
])("container %s of %s is %s", (container, path, expected) =>
  expect(containerOf(container, path)).toBe(expected),
);
