import { expect, it } from "vitest";
import { buildLocalPlaylist, buildMasterPlaylist, buildThumbnailsPlaylist } from "./playlists";
import type { ProgressiveUploadSession } from "./progressiveSession";

it("writes the master with what is known of frame rate and thumbnails", () => {
  expect(buildMasterPlaylist()).toBe(
    "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-STREAM-INF:BANDWIDTH=2000000\nstream.m3u8",
  );
  expect(
    buildMasterPlaylist({ width: 240, height: 135 }, 30000 / 1001)
      .split("\n")
      .slice(2),
  ).toEqual([
    "#EXT-X-STREAM-INF:BANDWIDTH=2000000,FRAME-RATE=29.970",
    "stream.m3u8",
    '#EXT-X-IMAGE-STREAM-INF:BANDWIDTH=10000,CODECS="jpeg",RESOLUTION=240x135,URI="../thumbnails.m3u8"',
  ]);
});

it("gives each thumbnail its segment's start", () => {
  expect(buildThumbnailsPlaylist([{ index: 4, startTime: 8.008, duration: 2.002 }], true)).toBe(
    "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXT-X-VERSION:6\n#EXT-X-IMAGES-ONLY\n#EXTINF:2.002000,st=8.008000\nthumbnails/thumb4.jpg\n#EXT-X-ENDLIST",
  );
});

it.each([
  [
    ["pending", "uploaded", "failed", "local", "local"],
    "segment_1.ts #EXT-X-DISCONTINUITY segment_3.ts segment_4.ts",
  ],
  [["uploaded", "local"], "segment_0.ts segment_1.ts #EXT-X-ENDLIST"],
])("lists the local segments of %j", (states, lines) => {
  const segments = states.map((state, index) => ({ index, state, duration: 2 }));
  const [, body = ""] = buildLocalPlaylist({ segments } as ProgressiveUploadSession).split(
    'MAP:URI="init.mp4"\n',
  );
  expect(body.replaceAll("#EXTINF:2.000000,\n", "").replaceAll("\n", " ")).toBe(lines);
});
