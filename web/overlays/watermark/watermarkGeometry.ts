import type { CSSProperties } from "react";

export type WatermarkSize = "small" | "medium" | "large";

/** Fractions of the video's width and height. */
export interface WatermarkPosition {
  x: number;
  y: number;
}

interface Font {
  fontSize: number;
  lineHeight: number;
}

/** Pixels on a stage of 768 px height. */
export const WATERMARK_SIZES: Readonly<Record<WatermarkSize, Font>> = {
  small: { fontSize: 24, lineHeight: 32 },
  medium: { fontSize: 32, lineHeight: 40 },
  large: { fontSize: 48, lineHeight: 60 },
};
const STAGE_HEIGHT = 768;

/** Below this height, as on a phone, the stage's sizes would cover the video. */
const SMALL_STAGE_HEIGHT = STAGE_HEIGHT / 2;

/** Pixels in a preview of 160 px height, where the stage's sizes, only scaled down, could not be read. */
const THUMBNAIL_SIZES: Readonly<Record<WatermarkSize, Font>> = {
  small: { fontSize: 10, lineHeight: 14 },
  medium: { fontSize: 14, lineHeight: 16 },
  large: { fontSize: 16, lineHeight: 24 },
};
const THUMBNAIL_HEIGHT = 160;

const scaled = ({ fontSize, lineHeight }: Font, factor: number): Font => ({
  fontSize: fontSize * factor,
  lineHeight: lineHeight * factor,
});

export const stageWatermarkFont = (size: WatermarkSize, height = STAGE_HEIGHT) =>
  scaled(WATERMARK_SIZES[size], Math.min(1, height / SMALL_STAGE_HEIGHT));

export const scaleWatermarkFont = (size: WatermarkSize, height: number) =>
  scaled(WATERMARK_SIZES[size], height / STAGE_HEIGHT);

export const scaleThumbnailWatermarkFont = (size: WatermarkSize, height: number) =>
  scaled(THUMBNAIL_SIZES[size], height / THUMBNAIL_HEIGHT);

type Third = "first" | "middle" | "last";

function thirdOf(fraction: number): Third {
  if (fraction <= 0.33) return "first";
  return fraction >= 0.67 ? "last" : "middle";
}

const ALIGNMENTS = { first: "left", middle: "center", last: "right" } as const;

export const watermarkTextAlign = (x: number) => ALIGNMENTS[thirdOf(x)];

const SHIFTS: Record<Third, string> = { first: "0", middle: "-50%", last: "-100%" };

/** The text grows away from its anchor, into the video. */
export function watermarkTextBox({ x, y }: WatermarkPosition): CSSProperties {
  const column = thirdOf(x);
  return {
    left: column === "first" ? `${x * 100}%` : "10%",
    right: column === "last" ? `${(1 - x) * 100}%` : "10%",
    top: `${y * 100}%`,
    translate: `0 ${SHIFTS[thirdOf(y)]}`,
    textAlign: watermarkTextAlign(x),
  };
}

const THUMBNAIL_MARGIN = 12;

/** In a small video fractions leave too little room: the text keeps to the edges. */
export function thumbnailWatermarkTextBox({ x, y }: WatermarkPosition): CSSProperties {
  const vertical: Record<Third, CSSProperties> = {
    first: { top: THUMBNAIL_MARGIN },
    middle: { top: "50%", translate: "0 -50%" },
    last: { bottom: THUMBNAIL_MARGIN },
  };
  return {
    left: THUMBNAIL_MARGIN,
    right: THUMBNAIL_MARGIN,
    textAlign: watermarkTextAlign(x),
    ...vertical[thirdOf(y)],
  };
}
