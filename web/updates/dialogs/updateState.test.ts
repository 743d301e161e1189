import { expect, test } from "vitest";
import { pickUpdateDownloadSize } from "./updateState";

test.each([
  [{ "a.dmg": 70, "a-mac.zip": 90, "a-arm64-mac.zip": 85 }, "85.0 MB"],
  [{ "a-mac.zip": 80, "a.zip": 90 }, "90.0 MB"],
  [{ "a.dmg": 95 }, "95.0 MB"],
  [{}, ""],
])("the download size of %j is %s", (megabytes, label) => {
  const files = Object.entries(megabytes).map(([url, size]) => ({ url, size: size * 2 ** 20 }));
  expect(pickUpdateDownloadSize(files)).toBe(label);
});
