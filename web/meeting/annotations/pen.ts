import { MAX_STROKE_POINTS, type StrokePoint } from "../../realtime/events/drawing";
import { DrawingGeometry } from "./drawingGeometry";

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
    } else if (point && DrawingGeometry.shouldAddPoint(point, last)) {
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
