import { type RefObject, useRef } from "react";
import { useVideoContentRect } from "./useVideoContentRect";
import type { WatermarkPosition, WatermarkSize } from "./watermarkGeometry";
import {
  scaleThumbnailWatermarkFont,
  stageWatermarkFont,
  thumbnailWatermarkTextBox,
  WATERMARK_SIZES,
  watermarkTextBox,
} from "./watermarkGeometry";

export const WATERMARK_TEXT_STYLE = {
  fontFamily: '"PP Neue Montreal", var(--font-sans)',
  color: "#f9fafb",
  textShadow: "0 1px 3px rgb(0 0 0 / 50%)",
};

interface VisibleWatermarkOverlayProps {
  text?: string | null;
  position: WatermarkPosition;
  /**
   * The video lies in this element, which shares its container with the overlay and comes before it. Null for a
   * picture that fills the container.
   */
  videoRef: RefObject<HTMLVideoElement | null> | null;
  /** Any other word counts as "small". */
  size?: string;
  /** For small frames. */
  scaleToContentHeight?: boolean;
}

export function VisibleWatermarkOverlay({ text, ...rest }: VisibleWatermarkOverlayProps) {
  return text?.trim() ? <Watermark text={text} {...rest} /> : null;
}

const isWatermarkSize = (size: string): size is WatermarkSize => Object.hasOwn(WATERMARK_SIZES, size);

function Watermark({
  text,
  position,
  videoRef,
  size = "small",
  scaleToContentHeight = false,
}: VisibleWatermarkOverlayProps) {
  const container = useRef<HTMLDivElement>(null);
  const picture = useVideoContentRect(videoRef, container);
  const sizeClass = isWatermarkSize(size) ? size : "small";
  const { fontSize, lineHeight } =
    scaleToContentHeight && picture
      ? scaleThumbnailWatermarkFont(sizeClass, picture.height)
      : stageWatermarkFont(sizeClass, picture?.height);

  return (
    // The marks let a viewer's stage find an overlay that was hidden or taken away.
    <div ref={container} data-wm="1" className="pointer-events-none absolute inset-0 z-mark select-none">
      <div
        className="absolute overflow-hidden"
        style={
          picture
            ? { left: picture.x, top: picture.y, width: picture.width, height: picture.height }
            : { inset: 0 }
        }
      >
        <p
          data-wm-text="1"
          translate="no"
          className="absolute font-semibold tracking-[0.32px] wrap-anywhere forced-color-adjust-none"
          style={{
            ...WATERMARK_TEXT_STYLE,
            fontSize,
            lineHeight: `${lineHeight}px`,
            ...(!picture && { color: "transparent", textShadow: "none" }),
            ...(scaleToContentHeight ? thumbnailWatermarkTextBox(position) : watermarkTextBox(position)),
          }}
        >
          {text}
        </p>
      </div>
    </div>
  );
}
