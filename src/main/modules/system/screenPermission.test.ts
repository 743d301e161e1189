import { expect, test } from "vitest";
import { ScreenPermission } from "./screenPermission";

test.each<[NodeJS.Platform, boolean, object]>([
  ["darwin", false, { granted: false, status: "denied" }],
  ["win32", true, { granted: true, status: "granted" }],
  ["linux", true, { granted: false }],
])("permission on %s", async (platform, check, request) => {
  const permission = new ScreenPermission({
    platform,
    mediaAccessStatus: () => "denied",
    isAllowedByWindows: async () => true,
    listScreens: async () => [],
    open: async () => {},
  });
  expect(await permission.handleCheckScreenPermission()).toBe(check);
  expect(await permission.handleRequestScreenPermission()).toEqual(request);
});
