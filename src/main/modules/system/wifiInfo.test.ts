import { expect, test } from "vitest";
import { bandOf } from "./wifiInfo";

test.each([
  [2437, 40, "2.4GHz"],
  [5180, null, "5GHz"],
  [6135, 1, null],
  [null, 6, "2.4GHz"],
  [null, 165, "5GHz"],
  [null, 20, null],
])("Wi-Fi on %s MHz, channel %s", (frequency, channel, band) => {
  expect(bandOf(frequency, channel)).toBe(band);
});
