import { type ReactNode, useEffect } from "react";
import { needsBlobUrl } from "../../player/thumbnails/useCachedImageUrl";
import { useThumbnailSprites } from "../../player/thumbnails/useThumbnailSprites";
import type { DAMStreamData } from "../../sync/damClient";
import {
  DrmPreviewPlaceholder,
  type HoverPoint,
  NotBufferedPreview,
  PreviewThumbnail,
} from "./PreviewTooltip";
import { useThumbnailPlaylist } from "./thumbnailPlaylist";

/** The last moment of what is served can't be sought to either. */
const SERVED_MARGIN_SECONDS = 0.5;

/**
 * Loads a file's thumbnails, and returns the function that picks the tooltip for a point of its seek bar.
 * `servedUntil` is the end of what a MediaPackage channel serves so far.
 */
export function useSeekPreview(data: DAMStreamData, servedUntil?: number): (hover: HoverPoint) => ReactNode {
  const { drmConfig, drmProtected, spriteUrl } = data;
  const playlistUrl = drmConfig || drmProtected ? undefined : data.thumbnailsM3u8Url;
  const playlist = useThumbnailPlaylist(playlistUrl);
  const sprites = useThumbnailSprites(playlistUrl ? undefined : data.vttUrl);
  useEffect(() => {
    // Warms the browser's cache, so that the first preview isn't empty.
    if (spriteUrl && !needsBlobUrl(spriteUrl)) new Image().src = spriteUrl;
  }, [spriteUrl]);

  return (hover) => {
    if (drmProtected && !drmConfig) return <DrmPreviewPlaceholder {...hover} />;
    if (servedUntil && hover.time >= servedUntil - SERVED_MARGIN_SECONDS)
      return <NotBufferedPreview {...hover} />;
    if (playlistUrl) {
      const entry = playlist.getEntryForTime(hover.time);
      if (!entry && playlist.isComplete) return null;
      return <PreviewThumbnail {...hover} imgUrl={entry?.url} loading={!entry} />;
    }
    const cell = sprites.getEntryForTime(hover.time);
    return (
      cell && spriteUrl && <PreviewThumbnail key={spriteUrl} {...hover} spriteUrl={spriteUrl} entry={cell} />
    );
  };
}
