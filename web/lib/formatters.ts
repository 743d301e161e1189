/** Exact ties go upward, which toFixed does not promise for binary fractions. */
function fixed(value: number, digits: number): string {
  const scale = 10 ** digits;
  return (Math.round(value * scale) / scale).toFixed(digits);
}

const twoDigits = (value: number) => String(value).padStart(2, "0");

export function formatDuration(seconds: number, padMinutes = false): string {
  const total = Number.isFinite(seconds) && seconds > 0 ? Math.floor(seconds) : 0;
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor((total % 3600) / 60);
  const rest = twoDigits(total % 60);
  if (hours > 0) return `${hours}:${twoDigits(minutes)}:${rest}`;
  return `${padMinutes ? twoDigits(minutes) : minutes}:${rest}`;
}

export function formatDurationPadded(seconds: number): string {
  return formatDuration(seconds, true);
}

/** A film's length. Browsers and engines report up to a frame less than it has. */
export function formatDurationOrEmpty(seconds?: number | null): string {
  return seconds ? formatDuration(Math.round(seconds)) : "";
}

export function formatBytes(bytes?: number | null): string {
  if (!bytes) return "";
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${fixed(bytes / 1024, 1)} KB`;
  if (bytes < 1024 ** 3) return `${fixed(bytes / 1024 ** 2, 1)} MB`;
  return `${fixed(bytes / 1024 ** 3, 1)} GB`;
}

export function formatGigabytes(gigabytes: number): string {
  if (gigabytes < 0.01) return "0 MB";
  if (gigabytes < 1) return `${Math.round(gigabytes * 1024)} MB`;
  return `${fixed(gigabytes, 2)} GB`;
}

export function formatMbps(bitsPerSecond?: number | null): string | undefined {
  if (!bitsPerSecond) return undefined;
  const megabits = bitsPerSecond / 1_000_000;
  return `${fixed(megabits, megabits >= 1 ? 1 : 2)}Mbps`;
}

export function formatBitrate(bitsPerSecond: number): string {
  if (bitsPerSecond >= 1_000_000) return `${fixed(bitsPerSecond / 1_000_000, 1)} Mbps`;
  if (bitsPerSecond >= 1_000) return `${fixed(bitsPerSecond / 1_000, 0)} kbps`;
  return `${bitsPerSecond} bps`;
}

export function resolutionLabel(width?: number | null): "4K" | "FHD" | "HD" {
  if (width === 3840) return "4K";
  return width === 1920 ? "FHD" : "HD";
}

export function formatMinutes(minutes?: number | null): string {
  // Rounded before it is split, or 119.7 would read "1h 60m".
  const total = Math.round(minutes || 0);
  if (total < 60) return `${total}m`;
  const hours = Math.floor(total / 60);
  const rest = total % 60;
  return rest > 0 ? `${hours}h ${rest}m` : `${hours}h`;
}

type DateValue = string | number | null | undefined;

function parseDate(value: DateValue): Date | undefined {
  if (value === null || value === undefined || value === "") return undefined;
  const date = new Date(value);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

export function formatDateSlashed(value: DateValue): string {
  const date = parseDate(value);
  if (!date) return "";
  return `${date.getFullYear()}/${twoDigits(date.getMonth() + 1)}/${twoDigits(date.getDate())}`;
}

/** "2026/03/02 09:05", in local time. */
export function formatDateTimeSlashed(value: DateValue): string {
  const date = parseDate(value);
  return date
    ? `${formatDateSlashed(value)} ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
    : "";
}

/** "Sat 15:10", in local time. */
export function formatWeekdayTime(value: DateValue): string {
  const date = parseDate(value);
  if (!date) return "";
  const day = date.toLocaleDateString("en-US", { weekday: "short" });
  return `${day} ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

const SIX_DAYS_MS = 6 * 86_400_000;

/** "Thu 10:58" within the last days, "Dec 17 10:58" before; in local time. */
export function formatDayTime(ms: number, now = Date.now()): string {
  const weekdayTime = formatWeekdayTime(ms);
  if (now - ms < SIX_DAYS_MS) return weekdayTime;
  const day = new Date(ms).toLocaleDateString("en-US", { month: "short", day: "numeric" });
  return `${day} ${weekdayTime.slice(-5)}`;
}

export function formatUtcDateTime(value: DateValue): string {
  const date = parseDate(value);
  if (!date) return "—";
  const day = date.toLocaleDateString("en-US", {
    month: "short",
    day: "numeric",
    year: "numeric",
    timeZone: "UTC",
  });
  return `${day} at ${twoDigits(date.getUTCHours())}:${twoDigits(date.getUTCMinutes())} UTC`;
}

export function initials(text?: string | null, count = 1): string {
  const words = text?.trim().split(/\s+/).filter(Boolean) ?? [];
  return words
    .slice(0, count)
    .map((word) => (Array.from(word)[0] ?? "").toUpperCase())
    .join("");
}

/** A media time as "hh:mm:ss.mmm". */
export function formatMediaTimecode(seconds: number): string {
  const ms = Math.max(0, Math.round(seconds * 1000));
  const pad = (value: number, length = 2) => String(Math.floor(value)).padStart(length, "0");
  return `${pad(ms / 3_600_000)}:${pad((ms / 60_000) % 60)}:${pad((ms / 1000) % 60)}.${pad(ms % 1000, 3)}`;
}
