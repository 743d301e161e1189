import { expect, test } from "vitest";
import { browserTypeOf } from "./browserType";
import { msUntilRefetch } from "./msUntilRefetch";

test.each([
  [
    "Chrome",
    "Mozilla/5.0 (Windows NT 10.0) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0 Safari/537.36",
  ],
  ["Safari", "Mozilla/5.0 (Macintosh) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.0 Safari/605.1.15"],
  ["Firefox", "Mozilla/5.0 (iPhone) AppleWebKit/605.1.15 (KHTML, like Gecko) FxiOS/140.0 Safari/605.1.15"],
  ["Others", "Mozilla/5.0 (compatible; MSIE 10.0)"],
])("%s is told from those whose names it also carries", (type, userAgent) =>
  expect(browserTypeOf(userAgent)).toBe(type),
);

test.each([
  ["when its time is over", "2026-01-01T00:00:07Z", 7000],
  ["after a while when the computer's clock is ahead", "2025-12-31T23:00:00Z", 30_000],
  ["within the time that timers know", "2027-01-01T00:00:00Z", 86_400_000],
  ["also without a time", undefined, 86_400_000],
])("the next mark is asked for %s", (_when, expiresAt, delayMs) =>
  expect(msUntilRefetch(expiresAt, Date.parse("2026-01-01T00:00:00Z"))).toBe(delayMs),
);
