import { expect, test } from "vitest";
import { rewritePlaylist } from "./rewritePlaylist";

const VARIANT = "#EXT-X-STREAM-INF:";

test.each<[rule: string, query: string, before: string, after: string]>([
  ["drops leading codecs", "", `${VARIANT}CODECS="avc1.64,mp4a.40",BANDWIDTH=1`, `${VARIANT}BANDWIDTH=1`],
  ["drops inner codecs", "", `${VARIANT}A=1,CODECS="avc1.64,mp4a.40",B=2`, `${VARIANT}A=1,B=2`],
  ["keeps similar attributes", "", `${VARIANT}SUPPLEMENTAL-CODECS="d"`, `${VARIANT}SUPPLEMENTAL-CODECS="d"`],
  [
    "drops discontinuities but not their sequence",
    "",
    "#EXT-X-DISCONTINUITY-SEQUENCE:2\r\n#EXT-X-DISCONTINUITY\r\na.ts",
    "#EXT-X-DISCONTINUITY-SEQUENCE:2\r\na.ts",
  ],
  [
    "passes the window on to child playlists only",
    "?start=5&end=9",
    '#EXT-X-MEDIA:URI="a.m3u8"\nv.m3u8?x=1\nw.m3u8?start=2\na.ts',
    '#EXT-X-MEDIA:URI="a.m3u8?start=5&end=9"\nv.m3u8?x=1&start=5&end=9\nw.m3u8?start=2&end=9\na.ts',
  ],
  ["keeps an open window live", "?start=5", "a.ts\n#EXT-X-ENDLIST\n", "a.ts\n"],
  ["lets a closed window end", "?start=5&end=9", "a.ts\n#EXT-X-ENDLIST\n", "a.ts\n#EXT-X-ENDLIST\n"],
  ["lets a file end", "", "a.ts\n#EXT-X-ENDLIST\n", "a.ts\n#EXT-X-ENDLIST\n"],
])("%s", (_rule, query, before, after) => {
  expect(rewritePlaylist(before, `/out/v1/index.m3u8${query}`, "http://localhost/")).toBe(after);
});
