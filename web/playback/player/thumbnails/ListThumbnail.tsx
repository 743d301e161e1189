import { useCachedImageUrl } from "./useCachedImageUrl";
import { VttSpriteFrame } from "./VttSpriteFrame";

/** The picture of a list row; an empty tile until it is there. */
export function ListThumbnail({ thumbnailUrl, vttUrl }: { thumbnailUrl?: string; vttUrl?: string }) {
  const imageUrl = useCachedImageUrl(thumbnailUrl);
  return imageUrl ? <VttSpriteFrame imageUrl={imageUrl} vttUrl={vttUrl} /> : null;
}
