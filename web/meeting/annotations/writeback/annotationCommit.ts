import { roundTo } from "../../../lib/numbers";
import { DRAWING_DEFAULTS } from "../../../overlays/drawing/drawingDefaults";
import { type Annotation, DEFAULT_TEXT_SIZE } from "../../../overlays/drawing/paintAnnotations";
import type { AnnotationCommit } from "../../../realtime/events/annotations";
import { MAX_ANNOTATION_TEXT_LENGTH } from "../../../realtime/events/drawing";

export const MAX_COMMIT_STROKES = 50;
const MAX_COMMIT_POINTS = 120;
const MAX_COMMIT_TEXTS = 20;
const DECIMALS = 4;

/** Returns at most `count` points, evenly spread, with the first and the last among them. */
export function downsamplePoints<Point>(points: readonly Point[], count: number): Point[] {
  if (points.length <= count) return [...points];
  const step = (points.length - 1) / (count - 1);
  return Array.from({ length: count }, (_, index) => points[Math.round(index * step)] as Point);
}

/** Review tools know only one form of colour. */
export const sanitizeHexColor = (color: string | undefined) =>
  color && /^#[0-9a-f]{6}$/i.test(color) ? color : DRAWING_DEFAULTS.defaultColor;

export const normalizeCommitStrokes = (strokes: readonly Annotation[]): AnnotationCommit["strokes"] =>
  strokes
    .filter(({ kind, points }) => kind !== "text" && points.length >= 2)
    .slice(0, MAX_COMMIT_STROKES)
    .map(({ color, width, points }) => ({
      color: sanitizeHexColor(color),
      width: roundTo(width || DRAWING_DEFAULTS.defaultWidth, DECIMALS),
      points: downsamplePoints(points, MAX_COMMIT_POINTS).map(({ x, y }) => [
        roundTo(x, DECIMALS),
        roundTo(y, DECIMALS),
      ]),
    }));

export const normalizeCommitTexts = (
  strokes: readonly Annotation[],
): NonNullable<AnnotationCommit["texts"]> =>
  strokes
    .flatMap(({ kind, text, color, fontSize, points: [anchor] }) =>
      kind === "text" && text && anchor
        ? [
            {
              text: text.slice(0, MAX_ANNOTATION_TEXT_LENGTH),
              color: sanitizeHexColor(color),
              x: roundTo(anchor.x, DECIMALS),
              y: roundTo(anchor.y, DECIMALS),
              size: roundTo(fontSize ?? DEFAULT_TEXT_SIZE, DECIMALS),
            },
          ]
        : [],
    )
    .slice(0, MAX_COMMIT_TEXTS);
