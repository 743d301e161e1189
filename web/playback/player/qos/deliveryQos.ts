import type { LoaderStats } from "hls.js";
import { compactProps } from "../../../analytics/compactProps";
import type { EventProperties } from "../../../analytics/scrubEventProperties";
import { isPositiveNumber } from "../../../lib/numbers";

/** A seek that takes longer was left hanging, and would distort the average. */
const ABANDONED_SEEK_MS = 30_000;
const MAX_LICENSE_SERVERS = 8;
const MAX_HEADER_LENGTH = 64;

type Counts = Record<string, number>;

const ZERO_COUNTERS = {
  fragments: 0,
  fragmentBytes: 0,
  fragmentMediaSec: 0,
  fragmentsTimed: 0,
  fragmentLoadMs: 0,
  fragmentLoadMsMax: 0,
  fragmentTtfbMs: 0,
  cacheHits: 0,
  cacheMisses: 0,
  stallMs: 0,
  stallMsMax: 0,
  seeks: 0,
  seekMs: 0,
  seekMsMax: 0,
  seeksAbandoned: 0,
  liveJumps: 0,
  gapFragments: 0,
  drmLicenses: 0,
  drmLicenseEmpty: 0,
  drmLicenseFailed: 0,
  drmLicenseMs: 0,
  drmLicenseMsMax: 0,
};
type Counters = typeof ZERO_COUNTERS;

/** How well one playback was delivered. Fields that end in `At` are wall-clock milliseconds. */
export interface DeliveryQos extends Counters {
  /** Non-fatal hls.js errors by their detail. */
  errors: Counts;
  drmLicenseServers: Counts;
  drmLicenseEmptyServers: Counts;
  drmLicenseServer?: string;
  drmRegion?: string;
  stallStartedAt?: number;
  seekStartedAt?: number;
  manifestRequestedAt?: number;
  manifestParsedAt?: number;
  firstFragmentAt?: number;
  firstFrameAt?: number;
}

export function createDeliveryQos(manifestRequestedAt?: number): DeliveryQos {
  return {
    ...ZERO_COUNTERS,
    errors: {},
    drmLicenseServers: {},
    drmLicenseEmptyServers: {},
    manifestRequestedAt,
  };
}

export const snapshotQos = (qos: DeliveryQos): DeliveryQos => structuredClone(qos);

// ---- fragments

type CacheResult = "hit" | "miss" | undefined;

export function cdnCacheResult(response: unknown): CacheResult {
  const header = response instanceof Response ? response.headers.get("x-cache") : null;
  if (/^(refresh)?hit/i.test(header ?? "")) return "hit";
  return /^miss/i.test(header ?? "") ? "miss" : undefined;
}

export function noteFragmentLoaded(
  qos: DeliveryQos,
  stats: Pick<LoaderStats, "loaded" | "total" | "loading">,
  durationSeconds: number,
  cache: CacheResult,
  now: number,
): void {
  qos.firstFragmentAt ??= now;
  qos.fragments += 1;
  qos.fragmentBytes += stats.loaded || stats.total;
  if (isPositiveNumber(durationSeconds)) qos.fragmentMediaSec += durationSeconds;
  const { start, first, end } = stats.loading;
  const loadMs = end - start;
  if (Number.isFinite(loadMs) && loadMs >= 0) {
    qos.fragmentsTimed += 1;
    qos.fragmentLoadMs += loadMs;
    qos.fragmentLoadMsMax = Math.max(qos.fragmentLoadMsMax, loadMs);
    if (first >= start && first <= end) qos.fragmentTtfbMs += first - start;
  }
  if (cache === "hit") qos.cacheHits += 1;
  if (cache === "miss") qos.cacheMisses += 1;
}

export function noteLibraryError(qos: DeliveryQos, detail: string): void {
  if (detail === "fragGap") qos.gapFragments += 1;
  else count(qos.errors, detail || "unknown");
}

export function noteLiveJump(qos: DeliveryQos): void {
  qos.liveJumps += 1;
}

// ---- stalls and seeks

export function noteStallStart(qos: DeliveryQos, now: number): void {
  qos.stallStartedAt ??= now;
}

export function noteStallEnd(qos: DeliveryQos, now: number): void {
  if (qos.stallStartedAt === undefined) return;
  const stallMs = Math.max(0, now - qos.stallStartedAt);
  qos.stallMs += stallMs;
  qos.stallMsMax = Math.max(qos.stallMsMax, stallMs);
  qos.stallStartedAt = undefined;
}

export function noteSeekStart(qos: DeliveryQos, now: number): void {
  qos.seekStartedAt = now;
}

export function noteSeekEnd(qos: DeliveryQos, now: number): void {
  if (qos.seekStartedAt === undefined) return;
  const seekMs = Math.max(0, now - qos.seekStartedAt);
  if (seekMs > ABANDONED_SEEK_MS) {
    noteSeekAbandoned(qos);
    return;
  }
  qos.seeks += 1;
  qos.seekMs += seekMs;
  qos.seekMsMax = Math.max(qos.seekMsMax, seekMs);
  qos.seekStartedAt = undefined;
}

export function noteSeekAbandoned(qos: DeliveryQos): void {
  if (qos.seekStartedAt === undefined) return;
  qos.seeksAbandoned += 1;
  qos.seekStartedAt = undefined;
}

// ---- licenses

export interface LicenseResponseStats {
  /** 0 when there was no response. */
  status: number;
  bytes: number;
  server?: string;
  region?: string;
  ms?: number;
}

export function readLicenseResponse(request: XMLHttpRequest, elapsedMs: number): LicenseResponseStats {
  const header = (name: string) =>
    request
      .getResponseHeader(name)
      ?.replace(/[^\w ./()+@-]/g, "")
      .trim()
      .slice(0, MAX_HEADER_LENGTH) || undefined;
  const body = request.response as string | ArrayBuffer | null;
  return {
    status: request.status,
    bytes: typeof body === "string" ? body.length : (body?.byteLength ?? 0),
    server: header("x-drm-upstream-server"),
    region: header("x-drm-region"),
    ms: elapsedMs,
  };
}

export function noteLicenseResponse(qos: DeliveryQos, stats: LicenseResponseStats): void {
  const { status, bytes, region, ms = 0 } = stats;
  const isEmpty = status === 200 && bytes === 0;
  qos.drmLicenses += 1;
  if (isEmpty) qos.drmLicenseEmpty += 1;
  if (status === 0 || status >= 400) qos.drmLicenseFailed += 1;
  qos.drmLicenseMs += ms;
  qos.drmLicenseMsMax = Math.max(qos.drmLicenseMsMax, ms);
  if (region) qos.drmRegion = region;
  const server = stats.server ?? (status === 0 ? undefined : "unknown");
  if (!server) return;
  qos.drmLicenseServer = server;
  count(qos.drmLicenseServers, server, MAX_LICENSE_SERVERS);
  if (isEmpty) count(qos.drmLicenseEmptyServers, server, MAX_LICENSE_SERVERS);
}

// ---- analytics properties

/** Describes a whole playback; a stall that is still running counts up to `now`. */
export function qosSummaryProps(current: DeliveryQos, now: number): EventProperties {
  const qos = { ...current };
  noteStallEnd(qos, now);
  const sinceRequest = (at: number | undefined) =>
    at === undefined || qos.manifestRequestedAt === undefined ? undefined : at - qos.manifestRequestedAt;
  return compactProps({
    manifestMs: sinceRequest(qos.manifestParsedAt),
    firstFragmentMs: sinceRequest(qos.firstFragmentAt),
    timeToFirstFrameMs: sinceRequest(qos.firstFrameAt),
    ...qosDeltaProps(qos, createDeliveryQos()),
    fragmentLoadMsMax: nonZero(qos.fragmentLoadMsMax),
    stallMsMax: nonZero(qos.stallMsMax),
    seekMsMax: nonZero(qos.seekMsMax),
    seeksAbandoned: nonZero(qos.seeksAbandoned),
    errorCount: nonZero(Object.values(qos.errors).reduce((sum, times) => sum + times, 0)),
    ...(qos.drmLicenses > 0 && {
      drmLicenses: qos.drmLicenses,
      drmLicenseEmpty: qos.drmLicenseEmpty,
      drmLicenseFailed: qos.drmLicenseFailed,
      drmLicenseMsAvg: ratio(qos.drmLicenseMs, qos.drmLicenses),
      drmLicenseMsMax: Math.round(qos.drmLicenseMsMax),
      drmLicenseServer: qos.drmLicenseServer,
      drmLicenseServers: growth(qos.drmLicenseServers),
      drmLicenseEmptyServers: growth(qos.drmLicenseEmptyServers),
      drmRegion: qos.drmRegion,
    }),
  });
}

/** Describes what happened since `base` was taken. */
export function qosDeltaProps(qos: DeliveryQos, base: DeliveryQos): EventProperties {
  const delta = (name: keyof Counters) => qos[name] - base[name];
  const bits = delta("fragmentBytes") * 8;
  return compactProps({
    fragments: nonZero(delta("fragments")),
    fragmentBytes: nonZero(delta("fragmentBytes")),
    fragmentLoadMsAvg: ratio(delta("fragmentLoadMs"), delta("fragmentsTimed")),
    fragmentTtfbMsAvg: ratio(delta("fragmentTtfbMs"), delta("fragmentsTimed")),
    throughputKbps: ratio(bits, delta("fragmentLoadMs")),
    mediaBitrateKbps: ratio(bits / 1000, delta("fragmentMediaSec")),
    cacheHitPct: ratio(delta("cacheHits") * 100, delta("cacheHits") + delta("cacheMisses")),
    stallMs: nonZero(delta("stallMs")),
    seeks: nonZero(delta("seeks")),
    seekMsAvg: ratio(delta("seekMs"), delta("seeks")),
    liveJumps: nonZero(delta("liveJumps")),
    gapFragments: nonZero(delta("gapFragments")),
    errors: growth(qos.errors, base.errors),
  });
}

const nonZero = (value: number) => Math.round(value) || undefined;
const ratio = (sum: number, divisor: number) => (divisor > 0 ? Math.round(sum / divisor) : undefined);

function count(counts: Counts, key: string, maxKeys = Number.POSITIVE_INFINITY): void {
  if (Object.hasOwn(counts, key)) counts[key] = (counts[key] ?? 0) + 1;
  else if (Object.keys(counts).length < maxKeys) counts[key] = 1;
}

/** Returns the entries that grew, by how much; undefined when none did. */
function growth(counts: Counts, base: Counts = {}): Counts | undefined {
  const grown = Object.entries(counts)
    .map(([key, times]) => [key, times - (base[key] ?? 0)] as const)
    .filter(([, times]) => times > 0);
  return grown.length > 0 ? Object.fromEntries(grown) : undefined;
}
