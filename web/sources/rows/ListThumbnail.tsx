import { useCachedImageUrl } from "../../playback/player/thumbnails/useCachedImageUrl";
import { VttSpriteFrame } from "../../playback/player/thumbnails/VttSpriteFrame";

/** The thumbnail of a list row; an empty tile until it has loaded. */
export function ListThumbnail({ thumbnailUrl, vttUrl }: { thumbnailUrl?: string; vttUrl?: string }) {
  const imageUrl = useCachedImageUrl(thumbnailUrl);
  return imageUrl ? <VttSpriteFrame imageUrl={imageUrl} vttUrl={vttUrl} /> : null;
}
