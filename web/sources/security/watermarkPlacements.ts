import type { WatermarkPosition } from "../../overlays/watermark/watermarkGeometry";

export interface WatermarkPlacement extends WatermarkPosition {
  key: "tl" | "t" | "tr" | "bl" | "b" | "br";
  label: string;
  /** Of an arrow that points up and to the right. */
  arrowRotation: string;
}

const BOTTOM: WatermarkPlacement = {
  key: "b",
  label: "bottom center",
  x: 0.5,
  y: 0.88,
  arrowRotation: "135deg",
};

/** In reading order. */
export const WATERMARK_POSITIONS: readonly WatermarkPlacement[] = [
  { key: "tl", label: "top left", x: 0.08, y: 0.12, arrowRotation: "-90deg" },
  { key: "t", label: "top center", x: 0.5, y: 0.12, arrowRotation: "-45deg" },
  { key: "tr", label: "top right", x: 0.92, y: 0.12, arrowRotation: "0deg" },
  { key: "bl", label: "bottom left", x: 0.08, y: 0.88, arrowRotation: "180deg" },
  BOTTOM,
  { key: "br", label: "bottom right", x: 0.92, y: 0.88, arrowRotation: "90deg" },
];

/** Of two that lie equally far the earlier one. */
export function nearestPlacement({ x, y }: WatermarkPosition): WatermarkPlacement {
  const distance = (placement: WatermarkPosition) => (placement.x - x) ** 2 + (placement.y - y) ** 2;
  if (Number.isNaN(x + y)) return BOTTOM;
  return WATERMARK_POSITIONS.reduce((best, next) => (distance(next) < distance(best) ? next : best));
}
