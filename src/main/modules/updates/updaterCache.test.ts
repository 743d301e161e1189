import { existsSync, mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "./testing/temporaryFolder";
import { getUpdaterCachePaths, sweepStaleCache } from "./updaterCache";

const folders = { appName: "App", cache: "/cache", userData: "/user", temp: "/temp" };

test("only Windows has a cache in the temporary folder", () => {
  const everywhere = [
    "/cache/app-updater/pending",
    "/cache/App/pending",
    "/user/pending",
    "/user/pending-update",
  ];
  expect(getUpdaterCachePaths(folders, "darwin")).toEqual(everywhere);
  expect(getUpdaterCachePaths(folders, "win32")).toEqual([...everywhere, "/temp/App-updater"]);
});

test.each([
  [[1, 25], false, false],
  [[1, 23], false, true],
  [[25], true, true],
])("downloads of %j hours, ready to install: %s, are kept: %s", (ages, isReady, isKept) => {
  const cache = temporaryFolder();
  const pending = join(cache, "app-updater/pending");
  mkdirSync(pending, { recursive: true });
  for (const hours of ages) {
    const time = new Date(Date.now() - hours * 3_600_000);
    writeFileSync(join(pending, `${hours}.zip`), "");
    utimesSync(join(pending, `${hours}.zip`), time, time);
  }
  sweepStaleCache({ ...folders, cache }, isReady);
  expect(existsSync(pending)).toBe(isKept);
});
