import { isSameName } from "../../lib/fileNames";
import { formatDayTime } from "../../lib/formatters";
import type { ReadyItem } from "./readyItem";

/** Which cut of a film it is. `uploadedAt` is for one whose own date isn't known here. */
export function cutText(modifiedAt: number | undefined, uploadedAt?: number): string | undefined {
  if (modifiedAt) return `cut of ${formatDayTime(modifiedAt)}`;
  return uploadedAt ? `uploaded ${formatDayTime(uploadedAt)}` : undefined;
}

/** A row says which cut it is only beside another one of its name, or if its file was exported again since. */
export function withCut(item: ReadyItem, listed: readonly ReadyItem[]): ReadyItem {
  const hasTwin = listed.filter(({ name }) => isSameName(name, item.name)).length > 1;
  return hasTwin || item.newerExport ? item : { ...item, cut: undefined };
}

export const byNewest = (a: ReadyItem, b: ReadyItem): number => (b.addedAt ?? 0) - (a.addedAt ?? 0);

/** The rows of a list in their order, told apart. */
export function orderRows<Row extends { item: ReadyItem }>(rows: readonly Row[]): Row[] {
  const items = rows.map(({ item }) => item);
  return rows
    .map((row) => ({ ...row, item: withCut(row.item, items) }))
    .sort((a, b) => byNewest(a.item, b.item));
}
