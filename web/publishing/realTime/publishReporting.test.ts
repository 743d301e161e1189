import { expect, test } from "vitest";
import { qualityLimitationOf } from "./publishReporting";

test.each([
  ["as the browser names it", { qualityLimitationReason: "cpu" }, undefined, "cpu"],
  ["of a window that stands still", { qualityLimitationReason: "none", sentFps: 1 }, undefined, null],
  ["of a film that is sent whole", { sentFps: 25 }, 25, null],
  ["of a film at 60 fps that was paused meanwhile", { sentFps: 33 }, 60, null],
  [
    "of a film that fills the connection",
    { sentFps: 15, actualBitrate: 95, targetBitrate: 100 },
    25,
    "bandwidth",
  ],
  ["of a film that doesn't", { sentFps: 15, actualBitrate: 50, targetBitrate: 100 }, 25, "cpu"],
])("the quality's limitation, %s", (_what, sample, filmFps, limitation) => {
  expect(qualityLimitationOf(sample, filmFps)).toBe(limitation);
});
