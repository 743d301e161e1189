/** The objects of an upload, relative to its folder in storage. */
export const CLEAR_MASTER_NAME = "clear/master.m3u8";
export const ENCRYPTED_MASTER_NAME = "enc/master.m3u8";
export const THUMBNAILS_PLAYLIST_NAME = "thumbnails.m3u8";
export const INIT_NAME = "clear/init.mp4";
export const PLAYLIST_TYPE = "application/vnd.apple.mpegurl";
export const segmentObjectName = (index: number) => `clear/segment_${index}.m4s`;
export const thumbnailObjectName = (index: number) => `thumbnails/thumb${index}.jpg`;

/** The segment that a segment's or thumbnail's name belongs to. */
export function segmentIndexOf(name: string): number | undefined {
  const digits = /(?:segment_|thumb)(\d+)\.(?:m4s|ts|jpg)$/.exec(name)?.[1];
  return digits === undefined ? undefined : Number(digits);
}
