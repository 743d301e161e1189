import { useThumbnailSprites } from "./useThumbnailSprites";

/** One 160 by 90 frame of a sprite sheet, made to fill the 36 px tile of a list. */
const FRAME = { width: 160, height: 90, scale: 0.4, shiftLeft: 14 };

/** The second frame of a file's sprite sheet: the first is often black. Without a sheet, the image itself. */
export function VttSpriteFrame({ imageUrl, vttUrl }: { imageUrl: string; vttUrl?: string }) {
  const { entries } = useThumbnailSprites(vttUrl);
  const entry = entries[1] ?? entries[0];
  if (!entry) return <img src={imageUrl} alt="" className="size-9 rounded-sm object-cover" />;
  return (
    <span className="block size-9 overflow-hidden rounded-sm">
      <span
        className="block origin-top-left"
        style={{
          width: FRAME.width,
          height: FRAME.height,
          transform: `translateX(-${FRAME.shiftLeft}px) scale(${FRAME.scale})`,
          backgroundImage: `url(${JSON.stringify(imageUrl)})`,
          backgroundPosition: `-${entry.x}px -${entry.y}px`,
        }}
      />
    </span>
  );
}
