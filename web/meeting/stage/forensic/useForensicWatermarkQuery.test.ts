// @vitest-environment jsdom
import { expect, test } from "vitest";
import { msUntilRefetch } from "./useForensicWatermarkQuery";

test.each([
  ["when its time is over", "2026-01-01T00:00:07Z", 7000],
  ["after a while when the computer's clock is ahead", "2025-12-31T23:00:00Z", 30_000],
  ["within the time that timers know", "2027-01-01T00:00:00Z", 86_400_000],
  ["also without a time", undefined, 86_400_000],
])("the next mark is asked for %s", (_when, expiresAt, delayMs) =>
  expect(msUntilRefetch(expiresAt, Date.parse("2026-01-01T00:00:00Z"))).toBe(delayMs),
);
