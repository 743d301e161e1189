import { thumbnailObjectName } from "../transport/objectNames";

export interface ImageSize {
  width: number;
  height: number;
}

interface Timed {
  index: number;
  startTime: number;
  duration: number;
}

const targetDuration = (segments: readonly Timed[]) =>
  `#EXT-X-TARGETDURATION:${Math.ceil(segments.reduce((longest, { duration }) => Math.max(longest, duration), 0))}`;

/** The service builds "stream.m3u8" from the plan and the confirmed segments; the page never uploads it. */
export function buildMasterPlaylist(thumbRes?: ImageSize, frameRate?: number): string {
  const rate =
    frameRate && Number.isFinite(frameRate) && frameRate > 0 ? `,FRAME-RATE=${frameRate.toFixed(3)}` : "";
  const lines = ["#EXTM3U", "#EXT-X-VERSION:3", `#EXT-X-STREAM-INF:BANDWIDTH=2000000${rate}`, "stream.m3u8"];
  if (thumbRes) {
    lines.push(
      `#EXT-X-IMAGE-STREAM-INF:BANDWIDTH=10000,CODECS="jpeg",RESOLUTION=${thumbRes.width}x${thumbRes.height},URI="../thumbnails.m3u8"`,
    );
  }
  return lines.join("\n");
}

/** Takes the segments that have a thumbnail, in index order. */
export function buildThumbnailsPlaylist(segments: readonly Timed[], isFinal: boolean): string {
  return [
    "#EXTM3U",
    targetDuration(segments),
    "#EXT-X-VERSION:6",
    "#EXT-X-IMAGES-ONLY",
    ...segments.flatMap(({ index, startTime, duration }) => [
      `#EXTINF:${duration.toFixed(6)},st=${startTime.toFixed(6)}`,
      thumbnailObjectName(index),
    ]),
    ...(isFinal ? ["#EXT-X-ENDLIST"] : []),
  ].join("\n");
}
