import type { TransferPoint } from "../../api/workspacesApi";

const GB = 1e9;
const TB = 1e12;
export const MAX_AXIS_TICKS = 12;

export const RANGE_OPTIONS = [
  { value: "7d", label: "Last 7 days", window: "7 days" },
  { value: "30d", label: "Last 30 days", window: "30 days" },
  { value: "90d", label: "Last 90 days", window: "90 days" },
] as const;
export type ChartRange = (typeof RANGE_OPTIONS)[number]["value"];
export const DEFAULT_RANGE: ChartRange = "7d";

export const rangeOption = (range: string) =>
  RANGE_OPTIONS.find(({ value }) => value === range) ?? RANGE_OPTIONS[0];

/** Decimal units. Rounds before dividing by ten, so that halves go upward exactly. */
export function splitBytes(bytes: number): { value: string; unit: "GB" | "TB" } {
  if (bytes >= TB) return { value: (Math.round(bytes / (TB / 10)) / 10).toFixed(1), unit: "TB" };
  const gigabytes = bytes >= 10 * GB ? Math.round(bytes / GB) : Math.round(bytes / (GB / 10)) / 10;
  return { value: String(gigabytes), unit: "GB" };
}

export function formatBytesShort(bytes: number): string {
  const { value, unit } = splitBytes(bytes);
  return value + unit;
}

export const formatGbTick = (gigabytes: number) => (gigabytes === 0 ? "0" : formatBytesShort(gigabytes * GB));

export function formatDayMonth(date: string): string {
  const day = new Date(date);
  return `${day.getUTCDate()}/${day.getUTCMonth() + 1}`;
}

export const formatTooltipDate = (date: string) =>
  new Date(date).toLocaleDateString("en-GB", {
    day: "numeric",
    month: "long",
    year: "numeric",
    timeZone: "UTC",
  });

export const toGbPoints = (points: readonly TransferPoint[]) =>
  points.map((point) => ({ ...point, upload: point.uploadBytes / GB, download: point.downloadBytes / GB }));

/** Counts backwards from the newest date, which therefore always has a label. */
export function thinTicks(dates: readonly string[], maxTicks = MAX_AXIS_TICKS): string[] {
  const step = Math.ceil(dates.length / maxTicks);
  return dates.filter((_, index) => (dates.length - 1 - index) % step === 0);
}

export const curveFor = (pointCount: number) => (pointCount <= MAX_AXIS_TICKS ? "monotone" : "linear");

/** Returns an axis from zero that covers the maximum in about `steps` round steps. */
export function niceScale(maximum: number, steps = 5): { max: number; ticks: number[] } {
  if (!(maximum > 0)) return { max: 1, ticks: [0, 1] };
  const raw = maximum / steps;
  const magnitude = 10 ** Math.floor(Math.log10(raw));
  const step = ([1, 2, 2.5, 5].find((factor) => factor * magnitude >= raw) ?? 10) * magnitude;
  const count = Math.ceil(maximum / step);
  const tickAt = (index: number) => Number((index * step).toPrecision(12));
  return { max: tickAt(count), ticks: Array.from({ length: count + 1 }, (_, index) => tickAt(index)) };
}
