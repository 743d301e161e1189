import { expect, test } from "vitest";
import { splitFileNameForTruncation, streamNameFromFile } from "./fileNames";
import {
  formatBitrate,
  formatBytes,
  formatDuration,
  formatGigabytes,
  formatMbps,
  formatMinutes,
  formatUtcDateTime,
  initials,
} from "./formatters";

test.each<[written: unknown, expected: unknown]>([
  [formatDuration(3725), "1:02:05"],
  [formatDuration(59.9), "0:59"],
  [formatDuration(65, true), "01:05"],
  [formatDuration(Number.POSITIVE_INFINITY), "0:00"],
  [formatBytes(0), ""],
  [formatBytes(1023), "1023 B"],
  [formatBytes(1536), "1.5 KB"],
  [formatBytes(1048575), "1024.0 KB"],
  [formatGigabytes(0.5), "512 MB"],
  [formatGigabytes(2.5), "2.50 GB"],
  [formatMbps(750_000), "0.75Mbps"],
  [formatBitrate(8_500_000), "8.5 Mbps"],
  [formatBitrate(64_200), "64 kbps"],
  [formatMbps(2_500_000), "2.5Mbps"],
  [formatMinutes(59.7), "1h"],
  [formatMinutes(119.7), "2h"],
  [formatMinutes(125), "2h 5m"],
  [formatUtcDateTime("2025-01-05T09:07:00Z"), "Jan 5, 2025 at 09:07 UTC"],
  [formatUtcDateTime("never"), "—"],
  [initials(" ada lovelace king", 2), "AL"],
  [streamNameFromFile("/Users/me/My  Clip.MOV"), "My_Clip"],
  [streamNameFromFile("/Users/me/.mov"), "/Users/me/.mov"],
  [splitFileNameForTruncation("holiday_video.mp4"), { truncatable: "holiday_v", suffix: "ideo.mp4" }],
  [splitFileNameForTruncation("clip.mp4"), { truncatable: "", suffix: "clip.mp4" }],
])("%j", (written, expected) => expect(written).toEqual(expected));
