import { clamp } from "../../lib/numbers";
import { DRAWING_DEFAULTS } from "../../overlays/drawing/drawingDefaults";
import type { PictureRect } from "../../overlays/watermark/useVideoContentRect";
import { MAX_STROKE_POINTS, type StrokePoint } from "../../realtime/events/drawing";

/** Turns pixels into fractions of the picture; null beside it. */
export function toNormalized(left: number, top: number, picture: PictureRect): StrokePoint | null {
  const x = (left - picture.x) / picture.width;
  const y = (top - picture.y) / picture.height;
  return x >= 0 && x <= 1 && y >= 0 && y <= 1 ? { x, y, timestamp: Date.now() } : null;
}

type Point = Pick<StrokePoint, "x" | "y">;

/** From the point to the nearest one of the segment from `a` to `b`. @public */
export function perpendicularDistance(point: Point, a: Point, b: Point): number {
  const [width, height] = [b.x - a.x, b.y - a.y];
  const squaredLength = width ** 2 + height ** 2;
  const along = squaredLength && ((point.x - a.x) * width + (point.y - a.y) * height) / squaredLength;
  const share = clamp(along, 0, 1);
  return Math.hypot(point.x - a.x - share * width, point.y - a.y - share * height);
}

/**
 * Drops the points that lie within the tolerance of the line without them (Ramer-Douglas-Peucker).
 *
 * @public
 */
export function simplifyStroke<P extends Point>(points: readonly P[], tolerance = 0.002): P[] {
  const [first, last] = [points[0], points.at(-1)];
  if (!first || !last || points.length <= 2) return [...points];
  const distances = points.map((point) => perpendicularDistance(point, first, last));
  const farthest = distances.indexOf(Math.max(...distances));
  if ((distances[farthest] ?? 0) <= tolerance) return [first, last];
  return [
    ...simplifyStroke(points.slice(0, farthest + 1), tolerance).slice(0, -1),
    ...simplifyStroke(points.slice(farthest), tolerance),
  ];
}

const shouldAddPoint = (point: Point, last: Point) =>
  Math.hypot(point.x - last.x, point.y - last.y) >= DRAWING_DEFAULTS.minPointDistance;

/** Turns the positions of one pointer into lines. A position beside the picture is null. */
export class Pen {
  /** The line in progress; empty while the pen is up. */
  points: StrokePoint[] = [];
  /** The pointer that draws the line; null while the pen is up. */
  pointerId: number | null = null;
  private isInside = false;

  /** `isLast` is false for a part that ends while the pen is still down. */
  constructor(private readonly onLine: (points: StrokePoint[], isLast: boolean) => void) {}

  press(point: StrokePoint, pointerId: number): void {
    this.pointerId = pointerId;
    this.points = [point];
    this.isInside = true;
  }

  move(point: StrokePoint | null): void {
    const last = this.points.at(-1);
    if (!last) return;
    if (point && !this.isInside) {
      this.complete(false, [point]);
    } else if (point && shouldAddPoint(point, last)) {
      this.points.push(point);
      // Receivers would cut a longer line short.
      if (this.points.length === MAX_STROKE_POINTS) this.complete(false, [point]);
    }
    this.isInside = point !== null;
  }

  release(): void {
    this.pointerId = null;
    this.complete(true, []);
  }

  private complete(isLast: boolean, next: StrokePoint[]): void {
    const { points } = this;
    this.points = next;
    if (points.length >= 2) this.onLine(points, isLast);
  }
}
