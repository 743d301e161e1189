import type { CodecFacts } from "./codecDescription";

/** One entry of a WebRTC statistics report; what it holds depends on its type and the browser. */
export type StatsEntry = { id?: string; type?: string; [field: string]: unknown };

/** A browser's report, the list that the desktop app sends, or an object keyed by entry id. */
export type StatsSource =
  RTCStatsReport | readonly StatsEntry[] | Record<string, StatsEntry> | null | undefined;

export function statsEntries(report: StatsSource | unknown): StatsEntry[] {
  if (typeof report !== "object" || report === null) return [];
  const values = (report as { values?: unknown }).values;
  const entries: unknown[] = Array.isArray(report)
    ? report
    : typeof values === "function"
      ? Array.from(values.call(report) as Iterable<unknown>)
      : Object.values(report);
  return entries.filter((entry): entry is StatsEntry => typeof entry === "object" && entry !== null);
}

/** The codec entry that an RTP entry names. */
export function codecOf(entries: readonly StatsEntry[], rtp: StatsEntry | undefined): CodecFacts | undefined {
  const codec = rtp?.codecId && entries.find(({ id }) => id === rtp.codecId);
  return codec ? (codec as CodecFacts) : undefined;
}

export function mediaKindOf(entry: StatsEntry): unknown {
  return entry.kind ?? entry.mediaType;
}

export function positiveNumber(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined;
}

export function counter(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}

/** Simulcast sends one entry per layer: the widest is what viewers with enough bandwidth get. */
export function widestVideoOutbound(entries: readonly StatsEntry[]): StatsEntry | undefined {
  let widest: StatsEntry | undefined;
  for (const entry of entries) {
    if (entry.type !== "outbound-rtp" || mediaKindOf(entry) !== "video") continue;
    if (!widest || counter(entry.frameWidth) > counter(widest.frameWidth)) widest = entry;
  }
  return widest;
}

export function lastOf(entries: readonly StatsEntry[], type: string, kind: string): StatsEntry | undefined {
  return entries.findLast((entry) => entry.type === type && mediaKindOf(entry) === kind);
}
