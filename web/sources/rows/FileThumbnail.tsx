import { FileVideo } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useCachedImageUrl } from "../../playback/player/thumbnails/useCachedImageUrl";
import { VttSpriteFrame } from "../../playback/player/thumbnails/VttSpriteFrame";
import { ListTile } from "../../ui/ListRow";
import { Spinner } from "../../ui/Spinner";

/** How long after a file was added its thumbnail may still be generating. */
const THUMBNAIL_SPINNER_MS = 30_000;

interface FileThumbnailProps {
  thumbnailUrl?: string;
  vttUrl?: string;
  /** Milliseconds since the epoch. */
  addedAt?: number;
  corner?: ReactNode;
}

export function FileThumbnail({ thumbnailUrl, vttUrl, addedAt, corner }: FileThumbnailProps) {
  const imageUrl = useCachedImageUrl(thumbnailUrl);
  const isAwaited = useIsYoung(addedAt) && !thumbnailUrl;
  return (
    <ListTile corner={corner}>
      {imageUrl && <VttSpriteFrame imageUrl={imageUrl} vttUrl={vttUrl} />}
      {!imageUrl && (isAwaited ? <Spinner size={14} aria-hidden /> : <FileVideo size={18} aria-hidden />)}
    </ListTile>
  );
}

function useIsYoung(addedAt = 0): boolean {
  const [, setNow] = useState(0);
  const restMs = addedAt + THUMBNAIL_SPINNER_MS - Date.now();
  useEffect(() => {
    const delayMs = addedAt + THUMBNAIL_SPINNER_MS - Date.now();
    if (delayMs <= 0) return;
    const timer = setTimeout(() => setNow(Date.now()), delayMs);
    return () => clearTimeout(timer);
  }, [addedAt]);
  return restMs > 0;
}
