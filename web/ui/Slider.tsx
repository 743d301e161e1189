import { Slider as SliderPrimitive } from "radix-ui";
import { type ComponentProps, useState } from "react";
import { CONTRAST_THEME } from "./contrastTheme";
import { mergeClassNames } from "./mergeClassNames";

const THUMB_PX = { sm: 8, md: 12, lg: 16 };
const TRACK_PX = { sm: 2, md: 4, lg: 6 };

type ThumbSize = keyof typeof THUMB_PX;
type TrackSize = keyof typeof TRACK_PX;

export interface SliderProps extends Omit<ComponentProps<typeof SliderPrimitive.Root>, "color"> {
  thumbSize?: ThumbSize;
  trackSize?: TrackSize;
  /** Sizes while the pointer is over the slider. */
  hoverThumbSize?: ThumbSize;
  hoverTrackSize?: TrackSize;
  readOnly?: boolean;
  thumbCount?: number;
  /** How far the media is loaded, on the same scale as max. */
  bufferValue?: number;
  /** CSS colours in place of the theme's. */
  trackColor?: string;
  rangeColor?: string;
  thumbColor?: string;
  bufferColor?: string;
}

export function Slider({
  orientation = "horizontal",
  thumbSize = "sm",
  trackSize = "md",
  hoverThumbSize,
  hoverTrackSize,
  disabled = false,
  readOnly = false,
  value,
  defaultValue,
  max = 100,
  thumbCount,
  bufferValue,
  trackColor,
  rangeColor,
  thumbColor,
  bufferColor,
  className,
  "aria-label": ariaLabel,
  "aria-labelledby": ariaLabelledBy,
  "aria-valuetext": ariaValueText,
  ...rest
}: SliderProps) {
  const [hovered, setHovered] = useState(false);
  const grown = hovered && !readOnly && !disabled;
  const vertical = orientation === "vertical";
  const trackPx = TRACK_PX[(grown && hoverTrackSize) || trackSize];
  const thumbPx = THUMB_PX[(grown && hoverThumbSize) || thumbSize];
  const thumbs = thumbCount ?? value?.length ?? defaultValue?.length ?? 1;
  const buffered = bufferValue !== undefined && max > 0 ? Math.min(1, Math.max(0, bufferValue / max)) : null;

  return (
    <SliderPrimitive.Root
      orientation={orientation}
      disabled={disabled || readOnly}
      value={value}
      defaultValue={defaultValue}
      max={max}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      className={mergeClassNames(
        "relative flex touch-none select-none items-center",
        vertical ? "h-full min-h-20 w-4 flex-col" : "h-4 w-full",
        disabled || readOnly ? "cursor-default" : "cursor-pointer",
        disabled && !readOnly && "opacity-30",
        className,
      )}
      {...rest}
    >
      {/* Followers of a running position write to this markup directly: the track comes first, and the
          range is its only absolutely positioned span. */}
      <SliderPrimitive.Track
        className={mergeClassNames(
          "relative grow overflow-hidden rounded-full bg-track transition-[width,height] duration-150",
          CONTRAST_THEME.track,
          vertical ? "h-full" : "w-full",
        )}
        style={{ [vertical ? "width" : "height"]: trackPx, flexGrow: 0, background: trackColor }}
      >
        {buffered !== null && (
          <i
            data-slot="slider-buffer"
            className={mergeClassNames(
              "absolute bg-ink-muted opacity-60 forced-colors:hidden",
              vertical ? "bottom-0 w-full" : "left-0 h-full",
            )}
            style={{ [vertical ? "height" : "width"]: `${buffered * 100}%`, background: bufferColor }}
          />
        )}
        <SliderPrimitive.Range
          className={mergeClassNames("absolute bg-ink", CONTRAST_THEME.fill, vertical ? "w-full" : "h-full")}
          style={{ background: rangeColor }}
        />
      </SliderPrimitive.Track>
      {(!disabled || readOnly) &&
        Array.from({ length: thumbs }, (_, index) => (
          <SliderPrimitive.Thumb
            // biome-ignore lint/suspicious/noArrayIndexKey: thumbs are known by their place only
            key={index}
            aria-label={ariaLabel}
            aria-labelledby={ariaLabelledBy}
            aria-valuetext={ariaValueText}
            className={mergeClassNames(
              "block rounded-full bg-ink transition-[width,height] duration-100",
              CONTRAST_THEME.thumb,
            )}
            style={{ width: thumbPx, height: thumbPx, background: thumbColor }}
          />
        ))}
    </SliderPrimitive.Root>
  );
}
