// @vitest-environment jsdom
import { expect, it } from "vitest";
import { entryForTime, parseThumbnailPlaylist } from "./thumbnailPlaylist";

const BASE = "https://app.example/dam/o/a/hls/thumbnails.m3u8";

it("reads explicit and running starts, and skips an entry without an image", () => {
  const text = "#EXTM3U\r\n#EXTINF:2.0,st=10.5\r\n\r\nthumbnails/a.jpg\r\n#EXTINF:9\n#EXTINF:2.0\nb.jpg\n";
  expect(parseThumbnailPlaylist(text, BASE)).toEqual({
    entries: [
      { time: 10.5, duration: 2, url: "https://app.example/dam/o/a/hls/thumbnails/a.jpg" },
      { time: 12.5, duration: 2, url: "https://app.example/dam/o/a/hls/b.jpg" },
    ],
    isComplete: false,
  });
  expect(parseThumbnailPlaylist(`${text}#EXT-X-ENDLIST`, BASE).isComplete).toBe(true);
});

it.each([
  [1.9, 0],
  [2, 0],
  [3, 4],
  [6, undefined],
  [-1, undefined],
])("finds for %s s the entry at %s", (seconds, time) => {
  const entries = [0, 4].map((start) => ({ time: start, duration: 2, url: "" }));
  expect(entryForTime(entries, seconds)?.time).toBe(time);
});
