import type { StrokeRecord } from "../../realtime/events/drawing";
import { DRAWING_DEFAULTS } from "./drawingDefaults";

/** Of the picture's height. */
export const DEFAULT_TEXT_SIZE = 0.04;
/** Of the text's size. */
const LINE_HEIGHT = 1.2;
const OUTLINE_COLOR = "rgba(0, 0, 0, 0.6)";
const DARK_INK_OUTLINE_COLOR = "rgba(255, 255, 255, 0.6)";
/** Of the line's width, on each side. */
const LINE_OUTLINE = 0.3;
/** A canvas keeps its colour when it refuses a new one. */
const PROBE_COLOR = "#010203";

export interface Point {
  x: number;
  y: number;
}

interface Picture extends Point {
  width: number;
  height: number;
}

export type Annotation = Pick<StrokeRecord, "color" | "width" | "kind" | "text" | "fontSize"> & {
  points: readonly Point[];
};

export const isTextAnnotation = (annotation: Annotation): annotation is Annotation & { text: string } =>
  annotation.kind === "text" && Boolean(annotation.text);

export const annotationFont = (size: number) =>
  `600 ${size}px system-ui, -apple-system, "Segoe UI", sans-serif`;

export const annotationStrokeWidth = (size: number) => Math.max(2, 0.12 * size);

/** Returns a colour that the canvas accepts. It knows no CSS variables, so those are resolved first. */
export function safeAnnotationColor(context: CanvasRenderingContext2D, color: string | undefined): string {
  if (!color) return DRAWING_DEFAULTS.defaultColor;
  const resolved = color.replace(/var\((--[\w-]+)\)/g, (_match, name: string) =>
    getComputedStyle(context.canvas).getPropertyValue(name),
  );
  context.strokeStyle = PROBE_COLOR;
  context.strokeStyle = resolved;
  return context.strokeStyle === PROBE_COLOR ? DRAWING_DEFAULTS.defaultColor : resolved;
}

/** Keeps a line or a text visible on a picture of its own colour, which is given as six digits. */
export function outlineColorOf(color: string): string {
  const [red = 0, green = 0, blue = 0] = (color.match(/[0-9a-f]{2}/gi) ?? []).map((pair) =>
    parseInt(pair, 16),
  );
  // By the eye's weights.
  const isDark = 0.2126 * red + 0.7152 * green + 0.0722 * blue < 90;
  return isDark ? DARK_INK_OUTLINE_COLOR : OUTLINE_COLOR;
}

export function drawSmoothStroke(
  context: CanvasRenderingContext2D,
  points: readonly Point[],
  color: string,
  width: number,
): void {
  const [first, ...rest] = points;
  if (!first || rest.length === 0) return;
  Object.assign(context, { lineCap: "round", lineJoin: "round" });
  context.beginPath();
  context.moveTo(first.x, first.y);
  rest.forEach(({ x, y }, index) => {
    const next = rest[index + 1];
    if (next) context.quadraticCurveTo(x, y, (x + next.x) / 2, (y + next.y) / 2);
    else context.lineTo(x, y);
  });
  for (const [strokeStyle, lineWidth] of [
    [outlineColorOf(color), width * (1 + 2 * LINE_OUTLINE)],
    [color, width],
  ]) {
    Object.assign(context, { strokeStyle, lineWidth });
    context.stroke();
  }
}

/** Draws a text from its top left corner, moved and broken into lines as far as `picture` has no room for it. */
function drawAnnotationText(
  context: CanvasRenderingContext2D,
  text: string,
  corner: Point,
  size: number,
  color: string,
  picture: Picture,
): void {
  if (size <= 0) return;
  context.font = annotationFont(size);
  context.textBaseline = "top";
  context.lineJoin = "round";
  context.lineWidth = annotationStrokeWidth(size);
  context.strokeStyle = outlineColorOf(color);
  context.fillStyle = color;
  const widthOf = (part: string) => context.measureText(part).width;
  const lines = breakText(text, picture.width, widthOf);
  const height = lines.length * size * LINE_HEIGHT;
  const x = Math.min(corner.x, picture.x + picture.width - Math.max(...lines.map(widthOf)));
  const y = Math.min(corner.y, picture.y + picture.height - height);
  for (const [index, line] of lines.entries()) {
    const at = [Math.max(picture.x, x), Math.max(picture.y, y) + index * size * LINE_HEIGHT] as const;
    context.strokeText(line, ...at);
    context.fillText(line, ...at);
  }
}

/** Breaks at spaces, and inside what is too long for a line, as are sentences in scripts without spaces. */
export function breakText(text: string, maxWidth: number, widthOf: (text: string) => number): string[] {
  const lines: string[] = [];
  let line = "";
  for (const word of text.split(/(?<=\s)/)) {
    const parts = widthOf(word.trimEnd()) > maxWidth ? Array.from(word) : [word];
    for (const part of parts) {
      if (line && widthOf((line + part).trimEnd()) > maxWidth) {
        lines.push(line.trimEnd());
        line = "";
      }
      line += part;
    }
  }
  return [...lines, line.trimEnd()];
}

/** Turns a place in the picture, in fractions of it, into pixels of the canvas. */
export const fromNormalized = ({ x, y }: Point, picture: Picture): Point => ({
  x: picture.x + x * picture.width,
  y: picture.y + y * picture.height,
});

function drawStroke(
  context: CanvasRenderingContext2D,
  annotation: Annotation,
  picture: Picture,
  normalizedWidthToPixels: (width: number) => number,
): void {
  const color = safeAnnotationColor(context, annotation.color);
  const points = annotation.points.map((point) => fromNormalized(point, picture));
  if (!isTextAnnotation(annotation)) {
    const width = normalizedWidthToPixels(annotation.width ?? DRAWING_DEFAULTS.defaultWidth);
    drawSmoothStroke(context, points, color, width);
  } else if (points[0]) {
    const size = (annotation.fontSize ?? DEFAULT_TEXT_SIZE) * picture.height;
    drawAnnotationText(context, annotation.text, points[0], size, color, picture);
  }
}

/**
 * Paints annotations onto a picture, by default one that fills the canvas. `normalizedWidthToPixels` turns a line's
 * relative width into pixels.
 */
export function drawAnnotations(
  context: CanvasRenderingContext2D,
  annotations: readonly Annotation[],
  picture: Picture = { x: 0, y: 0, width: context.canvas.width, height: context.canvas.height },
  normalizedWidthToPixels = (width: number) => Math.max(2, width * Math.min(picture.width, picture.height)),
): void {
  for (const annotation of annotations) drawStroke(context, annotation, picture, normalizedWidthToPixels);
}
