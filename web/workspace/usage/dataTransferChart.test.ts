import { expect, it } from "vitest";
import {
  formatBytesShort,
  formatDayMonth,
  formatTooltipDate,
  niceScale,
  thinTicks,
} from "./dataTransferChart";

it.each([
  [49_000_000, "0GB"],
  [50_000_000, "0.1GB"],
  [1_150_000_000, "1.2GB"],
  [9_960_000_000, "10GB"],
  [12_500_000_000, "13GB"],
  [999_999_999_999, "1000GB"],
  [1_000_000_000_000, "1.0TB"],
  [1_250_000_000_000, "1.3TB"],
])("writes %d bytes as %s", (bytes, text) => expect(formatBytesShort(bytes)).toBe(text));

it.each([
  [0, [0, 1]],
  [0.42, [0, 0.1, 0.2, 0.3, 0.4, 0.5]],
  [7.3, [0, 2, 4, 6, 8]],
  [12, [0, 2.5, 5, 7.5, 10, 12.5]],
  [13, [0, 5, 10, 15]],
  [46, [0, 10, 20, 30, 40, 50]],
])("scales an axis to %d", (maximum, ticks) =>
  expect(niceScale(maximum)).toEqual({ max: ticks.at(-1), ticks }),
);

it.each([
  [12, 12],
  [30, 10],
  [90, 12],
])("labels %d days %d times, the newest always", (days, labels) => {
  const ticks = thinTicks(Array.from({ length: days }, (_, day) => `day ${day + 1}`));
  expect([ticks.length, ticks.at(-1)]).toEqual([labels, `day ${days}`]);
});

it("reads dates in UTC, day first", () => {
  const lateEvening = "2025-03-05T23:59:00Z";
  expect([formatDayMonth(lateEvening), formatTooltipDate(lateEvening)]).toEqual(["5/3", "5 March 2025"]);
});
