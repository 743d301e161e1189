import { FileVideo } from "lucide-react";
import { useCachedImageUrl } from "../../playback/player/thumbnails/useCachedImageUrl";
import { VttSpriteFrame } from "../../playback/player/thumbnails/VttSpriteFrame";

/** The thumbnail of a list row, or a file's sign while it can't be had. */
export function ListThumbnail({ thumbnailUrl, vttUrl }: { thumbnailUrl?: string; vttUrl?: string }) {
  const imageUrl = useCachedImageUrl(thumbnailUrl);
  return imageUrl ? (
    <VttSpriteFrame imageUrl={imageUrl} vttUrl={vttUrl} />
  ) : (
    <FileVideo size={18} aria-hidden />
  );
}
