import { clamp } from "../../lib/numbers";
import { DRAWING_DEFAULTS } from "../../overlays/drawing/drawingDefaults";
import { fromNormalized, type Point } from "../../overlays/drawing/paintAnnotations";
import { computeVideoContentRect } from "../../overlays/watermark/useVideoContentRect";
import type { StrokePoint } from "../../realtime/events/drawing";

type Video = Pick<HTMLVideoElement, "getBoundingClientRect" | "videoWidth" | "videoHeight">;

/** The picture in pixels from the element's top left corner; null while it has no size. */
function pictureIn(video: Video) {
  return video.videoWidth && video.videoHeight ? computeVideoContentRect(video, video) : null;
}

/**
 * Turns places on the page into places in a video's picture, which are fractions of it, and back into pixels of the
 * video's element.
 */
export const DrawingGeometry = {
  getVideoActualDimensions(video: Video) {
    const picture = pictureIn(video);
    if (!picture) return null;
    const { x, y, width, height } = picture;
    return { dimensions: { width, height }, offset: { x, y } };
  },

  /** Null beside the picture. */
  toNormalized(clientX: number, clientY: number, video: Video): StrokePoint | null {
    const picture = pictureIn(video);
    if (!picture) return null;
    const { left, top } = video.getBoundingClientRect();
    const x = (clientX - left - picture.x) / picture.width;
    const y = (clientY - top - picture.y) / picture.height;
    return x >= 0 && x <= 1 && y >= 0 && y <= 1 ? { x, y, timestamp: Date.now() } : null;
  },

  fromNormalized(point: Point, video: Video): Point | null {
    const picture = pictureIn(video);
    return picture && fromNormalized(point, picture);
  },

  fromNormalizedArray(points: readonly Point[], video: Video): Point[] {
    const picture = pictureIn(video);
    return picture ? points.map((point) => fromNormalized(point, picture)) : [];
  },

  distance: (a: Point, b: Point): number => Math.hypot(a.x - b.x, a.y - b.y),

  shouldAddPoint: (
    point: Point,
    last: Point | undefined,
    minDistance: number = DRAWING_DEFAULTS.minPointDistance,
  ): boolean => !last || DrawingGeometry.distance(point, last) >= minDistance,

  /** A line's width is a fraction of the element's shorter side, and not of the picture's. */
  normalizedWidthToPixels(width: number, video: Video): number {
    const box = video.getBoundingClientRect();
    return width * Math.min(box.width, box.height);
  },

  /** Drops the points that lie within the tolerance of the line without them (Ramer-Douglas-Peucker). */
  simplifyStroke<P extends Point>(points: readonly P[], tolerance = 0.002): P[] {
    const [first, last] = [points[0], points.at(-1)];
    if (!first || !last || points.length <= 2) return [...points];
    const distances = points.map((point) => DrawingGeometry.perpendicularDistance(point, first, last));
    const farthest = distances.indexOf(Math.max(...distances));
    if ((distances[farthest] ?? 0) <= tolerance) return [first, last];
    return [
      ...DrawingGeometry.simplifyStroke(points.slice(0, farthest + 1), tolerance).slice(0, -1),
      ...DrawingGeometry.simplifyStroke(points.slice(farthest), tolerance),
    ];
  },

  /** From the point to the nearest one of the segment from `a` to `b`. */
  perpendicularDistance(point: Point, a: Point, b: Point): number {
    const [width, height] = [b.x - a.x, b.y - a.y];
    const squaredLength = width ** 2 + height ** 2;
    const along = squaredLength && ((point.x - a.x) * width + (point.y - a.y) * height) / squaredLength;
    const share = clamp(along, 0, 1);
    return DrawingGeometry.distance(point, { x: a.x + share * width, y: a.y + share * height });
  },
};
