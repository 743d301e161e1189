import { PLAYLIST_TYPE, thumbnailObjectName } from "../transport/objectNames";
import { isSegmentReady, type ProgressiveUploadSession, SegmentState } from "./progressiveSession";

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

/**
 * The playlist for a player on the uploading page: only the segments that exist, in memory or in storage. A film with gaps
 * is shorter there, so its times are not those of the file.
 */
export function buildLocalPlaylist({ segments }: ProgressiveUploadSession): string {
  const listed = segments.filter(isSegmentReady);
  if (listed.length === 0) return "";
  const isWhole = segments.every(
    (segment) => isSegmentReady(segment) || segment.state === SegmentState.Skipped,
  );
  return [
    "#EXTM3U",
    "#EXT-X-VERSION:3",
    targetDuration(listed),
    "#EXT-X-MEDIA-SEQUENCE:0",
    "#EXT-X-PLAYLIST-TYPE:EVENT",
    '#EXT-X-MAP:URI="init.mp4"',
    ...listed.flatMap(({ index, duration }, position) => [
      ...(position > 0 && listed[position - 1]?.index !== index - 1 ? ["#EXT-X-DISCONTINUITY"] : []),
      `#EXTINF:${duration.toFixed(6)},`,
      `segment_${index}.ts`,
    ]),
    ...(isWhole ? ["#EXT-X-ENDLIST"] : []),
  ].join("\n");
}

/** An object URL, to be revoked by the caller. */
export const localPlaylistUrl = (session: ProgressiveUploadSession): string =>
  URL.createObjectURL(new Blob([buildLocalPlaylist(session)], { type: PLAYLIST_TYPE }));
