import { useCachedImageUrl } from "../../playback/player/thumbnails/useCachedImageUrl";
import { VttSpriteFrame } from "../../playback/player/thumbnails/VttSpriteFrame";

/** The picture of a list row; an empty tile until it is there. */
export function ListThumbnail({ thumbnailUrl, vttUrl }: { thumbnailUrl?: string; vttUrl?: string }) {
  const imageUrl = useCachedImageUrl(thumbnailUrl);
  return imageUrl ? <VttSpriteFrame imageUrl={imageUrl} vttUrl={vttUrl} /> : null;
}
