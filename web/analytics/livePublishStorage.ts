import { browserStorage, type PageStorage, tabStorage } from "../platform/browserStorage";
import type { EventProperties } from "./scrubEventProperties";

export const LIVE_PUBLISH_KINDS = ["webrtc", "dam", "miris", "screenshare"] as const;
export type LivePublishKind = (typeof LIVE_PUBLISH_KINDS)[number];

const LIVE_RECORDS_KEY = "mp-live-publishes";
const TAB_PUBLISHES_KEY = "mp-tab-publishes";
const LIVE_RECORD_MAX = 8;
const LIVE_RECORD_MAX_AGE_MS = 24 * 60 * 60 * 1000;
const LIVE_RECORD_STRING_MAX = 256;

const LIVE_RECORD_STRING_FIELDS = [
  "pipeline",
  "sourceKind",
  "delivery",
  "assetId",
  "streamId",
  "damType",
  "sourceType",
  "meetingId",
  "storage",
  "mediaPackageChannelId",
  "sourceAssetId",
  "sourceDamType",
  "playbackMode",
] as const;
const LIVE_RECORD_FLAG_FIELDS = ["drm", "drmRequested", "forensicWatermarkEnabled"] as const;

export type StoredFields = Partial<
  Record<(typeof LIVE_RECORD_STRING_FIELDS)[number], string> &
    Record<(typeof LIVE_RECORD_FLAG_FIELDS)[number], boolean>
>;

/** What outlives the page of a publish. */
export type LivePublishRecord = {
  kind: LivePublishKind;
  roomId: string;
  savedAt: number;
  startedAt?: number;
  /** The stop has been sent, while the page was unloading. */
  ended?: true;
  /** The last heartbeat that found the publish live. */
  lastAliveAt?: number;
  fields: StoredFields;
};

type Records = Map<string, LivePublishRecord>;
type TabPublishes = Map<string, LivePublishKind>;

function isKind(value: unknown): value is LivePublishKind {
  return LIVE_PUBLISH_KINDS.includes(value as LivePublishKind);
}

function storedFieldsOf(record: EventProperties): StoredFields {
  const fields: StoredFields = {};
  for (const name of LIVE_RECORD_STRING_FIELDS) {
    const value = record[name];
    if (typeof value === "string" && value && value.length <= LIVE_RECORD_STRING_MAX) fields[name] = value;
  }
  for (const name of LIVE_RECORD_FLAG_FIELDS) {
    const value = record[name];
    if (typeof value === "boolean") fields[name] = value;
  }
  return fields;
}

function numberOr<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  return typeof value === "number" ? value : fallback;
}

function readEntries(storage: PageStorage, key: string): [string, unknown][] {
  try {
    const parsed: unknown = JSON.parse(storage.read(key) ?? "{}");
    return typeof parsed === "object" && parsed !== null && !Array.isArray(parsed)
      ? Object.entries(parsed)
      : [];
  } catch {
    return [];
  }
}

function writeEntries(storage: PageStorage, key: string, entries: [string, unknown][]): void {
  storage.write(key, entries.length === 0 ? null : JSON.stringify(Object.fromEntries(entries)));
}

export function readLivePublishRecords(): Records {
  const now = Date.now();
  const records: Records = new Map();
  for (const [roomId, value] of readEntries(browserStorage, LIVE_RECORDS_KEY)) {
    if (typeof value !== "object" || value === null) continue;
    const entry = value as EventProperties;
    if (typeof entry.savedAt !== "number" || !isKind(entry.kind)) continue;
    if (Math.abs(now - entry.savedAt) > LIVE_RECORD_MAX_AGE_MS) continue;
    records.set(roomId, {
      kind: entry.kind,
      roomId,
      savedAt: entry.savedAt,
      startedAt: numberOr(entry.startedAt, undefined),
      ended: entry.ended === true || undefined,
      lastAliveAt: numberOr(entry.lastAliveAt, undefined),
      fields: storedFieldsOf(entry),
    });
  }
  return records;
}

export function writeLivePublishRecords(records: Records): void {
  const newest = [...records].sort(([, a], [, b]) => b.savedAt - a.savedAt).slice(0, LIVE_RECORD_MAX);
  writeEntries(
    browserStorage,
    LIVE_RECORDS_KEY,
    newest.map(([roomId, { fields, ...record }]) => [roomId, { ...record, ...fields }]),
  );
}

function readTabPublishes(): TabPublishes {
  return new Map(
    readEntries(tabStorage, TAB_PUBLISHES_KEY).filter((entry): entry is [string, LivePublishKind] =>
      isKind(entry[1]),
    ),
  );
}

/** The tab that started a publish may continue it after a reload; other tabs share only the records. */
export function tabPublishKind(roomId: string): LivePublishKind | undefined {
  return readTabPublishes().get(roomId);
}

export function markTabPublish(kind: LivePublishKind, roomId: string): void {
  const rooms = readTabPublishes();
  if (rooms.get(roomId) === kind) return;
  rooms.delete(roomId);
  rooms.set(roomId, kind);
  writeEntries(tabStorage, TAB_PUBLISHES_KEY, [...rooms].slice(-LIVE_RECORD_MAX));
}

function unmarkTabPublish(kind: LivePublishKind, roomId: string): void {
  const rooms = readTabPublishes();
  if (rooms.get(roomId) !== kind) return;
  rooms.delete(roomId);
  writeEntries(tabStorage, TAB_PUBLISHES_KEY, [...rooms]);
}

export function roomOf(record: EventProperties): string {
  return record.roomId == null ? "" : String(record.roomId);
}

export function saveLivePublishRecord(kind: LivePublishKind, record: EventProperties, ended?: true): void {
  const roomId = roomOf(record);
  if (!roomId) return;
  const records = readLivePublishRecords();
  records.set(roomId, {
    kind,
    roomId,
    savedAt: Date.now(),
    startedAt: numberOr(record.startedAt, undefined),
    ended,
    fields: storedFieldsOf(record),
  });
  writeLivePublishRecords(records);
  markTabPublish(kind, roomId);
}

export function isStoredCopyOf(
  stored: LivePublishRecord | undefined,
  kind: LivePublishKind,
  record: EventProperties,
): stored is LivePublishRecord {
  return stored?.kind === kind && stored.startedAt === numberOr(record.startedAt, undefined);
}

export function forgetLivePublishRecord(kind: LivePublishKind, record: EventProperties): void {
  const roomId = roomOf(record);
  const records = readLivePublishRecords();
  if (isStoredCopyOf(records.get(roomId), kind, record)) {
    records.delete(roomId);
    unmarkTabPublish(kind, roomId);
  }
  writeLivePublishRecords(records);
}
