import type * as z from "zod/mini";
import type { SourceAnnotation } from "../../../realtime/events/annotations";

export type Comment = z.output<typeof SourceAnnotation>;

/** So many places on the bar can hold a marker. */
const MARKER_BUCKETS = 200;

/** The comments at one place of the seek bar. */
export interface SourceAnnotationGroup {
  key: number;
  percent: number;
  annotations: Comment[];
}

export function groupAnnotationMarkers(
  annotations: readonly Comment[],
  duration: number,
): SourceAnnotationGroup[] {
  const groups = new Map<number, Comment[]>();
  for (const annotation of duration > 0 ? annotations : []) {
    if (annotation.mediaTimeSec > duration) continue;
    const key = Math.round((annotation.mediaTimeSec / duration) * MARKER_BUCKETS);
    groups.set(key, [...(groups.get(key) ?? []), annotation]);
  }
  return [...groups]
    .sort(([a], [b]) => a - b)
    .map(([key, grouped]) => ({ key, percent: (key / MARKER_BUCKETS) * 100, annotations: grouped }));
}

const dateFormat = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

/** A text that is no date is shown as it came. */
export function formatCommentDate(text: string): string {
  const date = new Date(text);
  return Number.isNaN(date.getTime()) ? text : dateFormat.format(date);
}
