import type { WorkspaceMember } from "../../api/workspacesApi";

type Time = string | number | null | undefined;
type LastActive = Pick<WorkspaceMember, "lastActiveAt">;

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** Milliseconds since the epoch; undefined for a time that is absent or doesn't parse. */
export function parseTime(time: Time): number | undefined {
  const ms = time ? new Date(time).getTime() : Number.NaN;
  return Number.isNaN(ms) ? undefined : ms;
}

export function formatLastActive(time: Time, now = Date.now()): string {
  const ms = parseTime(time);
  if (ms === undefined) return "Never";
  if (now - ms < MINUTE_MS) return "Just now";
  return formatAgo(now - ms) ?? formatDate(ms, "numeric");
}

export function formatInviteAge(time: Time, now = Date.now()): string {
  const ms = parseTime(time);
  return ms === undefined ? "" : `Invited ${formatAgo(now - ms) ?? formatDate(ms)}`;
}

/** Most recent first; members who were never active come last. */
export const compareByLastActive = (a: LastActive, b: LastActive) =>
  (parseTime(b.lastActiveAt) ?? 0) - (parseTime(a.lastActiveAt) ?? 0);

/** Returns undefined from five weeks on, where a date says more. */
function formatAgo(elapsedMs: number): string | undefined {
  if (elapsedMs < HOUR_MS) return `${Math.max(1, Math.round(elapsedMs / MINUTE_MS))} min ago`;
  if (elapsedMs < DAY_MS) return `${Math.round(elapsedMs / HOUR_MS)}h ago`;
  const days = Math.round(elapsedMs / DAY_MS);
  if (days < 7) return `${days} day${days === 1 ? "" : "s"} ago`;
  const weeks = Math.round(days / 7);
  return weeks < 5 ? `${weeks} week${weeks === 1 ? "" : "s"} ago` : undefined;
}

const formatDate = (ms: number, year?: "numeric") =>
  new Date(ms).toLocaleDateString(undefined, { month: "short", day: "numeric", year });
