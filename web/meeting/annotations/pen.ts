import type { PictureRect } from "../../overlays/watermark/useVideoContentRect";
import { MAX_STROKE_POINTS, type StrokePoint } from "../../realtime/events/drawing";

/** In fractions of the picture. */
const MIN_POINT_DISTANCE = 0.001;

/** Turns pixels into fractions of the picture; null beside it. */
export function toNormalized(left: number, top: number, picture: PictureRect): StrokePoint | null {
  const x = (left - picture.x) / picture.width;
  const y = (top - picture.y) / picture.height;
  return x >= 0 && x <= 1 && y >= 0 && y <= 1 ? { x, y, timestamp: Date.now() } : null;
}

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
    } else if (point && Math.hypot(point.x - last.x, point.y - last.y) >= MIN_POINT_DISTANCE) {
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
