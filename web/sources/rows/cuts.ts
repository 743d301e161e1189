import { isSameName } from "../../lib/fileNames";
import { formatDayTime } from "../../lib/formatters";
import type { ReadyItem } from "./readyItem";

/** Which cut of a film a row is. When it was uploaded tells it if its own date isn't known here. */
export function cutText({ modifiedAt, uploadedAt }: Partial<ReadyItem>): string | undefined {
  if (modifiedAt) return `cut of ${formatDayTime(modifiedAt)}`;
  return uploadedAt ? `uploaded ${formatDayTime(uploadedAt)}` : undefined;
}

/** The end of its folder's path, from where that differs from its namesakes'. */
function folderName(folder: string, others: readonly string[], depth = 1): string {
  const nameOf = (path: string) => path.split("/").slice(-depth).join("/");
  const isShared = others.some((other) => other !== folder && nameOf(other) === nameOf(folder));
  return isShared ? folderName(folder, others, depth + 1) : nameOf(folder);
}

/**
 * A row says which cut it is beside another one of its name, and if its file was exported again since, or may have been. A
 * namesake from another folder can be another client's film, and is told by that.
 */
export function withCut(item: ReadyItem, listed: readonly ReadyItem[]): ReadyItem {
  const twins = listed.filter((one) => one !== item && isSameName(one.name, item.name));
  const { folder, modifiedAt, uploadedAt = Infinity } = item;
  const cuts = twins.filter((one) => !folder || !one.folder || one.folder === folder);
  // Played from there, it is whatever lies there by then.
  const isPlayedThere = folder !== undefined && item.source === "webrtc";
  const date = isPlayedThere ? Infinity : (modifiedAt ?? uploadedAt);
  const isFormer = cuts.some((one) => one.selectable && (one.modifiedAt ?? 0) > date);
  const newerExport = isFormer && item.newerExport !== "found" ? "listed" : item.newerExport;
  const isToldByFolder = isPlayedThere || (twins.length > 0 && cuts.length === 0);
  const others = twins.flatMap((one) => one.folder ?? []);
  const text = folder && isToldByFolder ? `in ${folderName(folder, others)}` : cutText(item);
  return { ...item, newerExport, cut: twins.length > 0 || newerExport ? text : item.cut };
}

/** What has no time of its own comes last. */
export const byNewest = (a: ReadyItem, b: ReadyItem): number => (b.addedAt ?? 0) - (a.addedAt ?? 0);

/** The rows of a list, told apart. */
export function withCuts<Row extends { item: ReadyItem }>(rows: readonly Row[]): Row[] {
  const items = rows.map(({ item }) => item);
  return rows.map((row) => ({ ...row, item: withCut(row.item, items) }));
}
