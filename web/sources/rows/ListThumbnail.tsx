import { useCachedImageUrl } from "../../playback/player/thumbnails/useCachedImageUrl";
import { VttSpriteFrame } from "../../playback/player/thumbnails/VttSpriteFrame";

/** The thumbnail of a list row, or a grey square until it is there. */
export function ListThumbnail({ thumbnailUrl, vttUrl }: { thumbnailUrl?: string; vttUrl?: string }) {
  const imageUrl = useCachedImageUrl(thumbnailUrl);
  return imageUrl ? (
    <VttSpriteFrame imageUrl={imageUrl} vttUrl={vttUrl} />
  ) : (
    <span className="size-9 rounded-sm bg-control" />
  );
}
