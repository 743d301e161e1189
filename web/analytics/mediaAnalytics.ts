import { isSameStorageKey } from "../lib/fileNames";
import { MixpanelEvent } from "./events";
import {
  forgetLivePublishRecord,
  isStoredCopyOf,
  LIVE_PUBLISH_KINDS,
  type LivePublishKind,
  type LivePublishRecord,
  markTabPublish,
  readLivePublishRecords,
  roomOf,
  saveLivePublishRecord,
  tabPublishKind,
  writeLivePublishRecords,
} from "./livePublishStorage";
import type { EventProperties } from "./scrubEventProperties";
import { mixpanelService, type TrackOptions } from "./service";

/**
 * The properties of one publish. The caller keeps a reference and the record is changed in place, never
 * replaced: that is how both sides tell whether it is still the live one.
 */
export type LivePublish = EventProperties & {
  roomId?: string | number | null;
  startedAt?: number;
  meetingId?: string;
  startReason?: string;
};

const END_REASONS = [
  "stop",
  "switch",
  "source-change",
  "replaced",
  "refused",
  "superseded",
  "seat-released",
  "connection-lost",
  "app-close",
  "unload",
  "orphan",
  "error",
] as const;
export type LivePublishEndReason = (typeof END_REASONS)[number];

export type EndOptions = TrackOptions & { endReason: LivePublishEndReason; extra?: EventProperties };

type PreviousPublish = { kind: LivePublishKind; record: LivePublish };

/** Whether the pipeline itself reports the end when its page closes. */
const IS_ENDED_BY_PIPELINE: Record<LivePublishKind, boolean> = {
  webrtc: true,
  screenshare: true,
  dam: false,
  miris: false,
};

const ALL_ROOMS = "\0all";

const livePublishes = new Map<LivePublishKind, LivePublish>();
const heldStarts = new Set<LivePublish>();
const deferredOrphanReports = new Set<string>();
let pendingPublish: { record: LivePublish; previous?: PreviousPublish } | null = null;
let pageIsLeaving = false;

/** Before the analytics client has loaded, starts and stops wait for it in their order. */
function trackSafely(name: MixpanelEvent, props: EventProperties, options: TrackOptions = {}): void {
  mixpanelService.onReady(() =>
    mixpanelService.track(name, props, { ...options, unloading: options.unloading || pageIsLeaving }),
  );
}

function secondsBetween(from: number, to: number): number {
  return Math.max(0, Math.round((to - from) / 1000));
}

function kindOf(record: LivePublish): LivePublishKind | undefined {
  return LIVE_PUBLISH_KINDS.find((kind) => livePublishes.get(kind) === record);
}

/** The start goes out once: when its properties are complete, or when the publish ends before that. */
function flushHeldStart(record: LivePublish): void {
  if (!heldStarts.delete(record)) return;
  trackSafely(MixpanelEvent.DesktopStartPublishing, { ...record });
  const kind = kindOf(record);
  if (kind) saveLivePublishRecord(kind, record);
}

function makeLive(kind: LivePublishKind, record: LivePublish): void {
  const previous = livePublishes.get(kind);
  livePublishes.set(kind, record);
  if (pendingPublish && pendingPublish.record !== record) pendingPublish = null;
  if (previous && previous !== record) {
    forgetLivePublishRecord(kind, previous);
    endLivePublish(previous, { endReason: "replaced", keepSeatMeeting: true });
  }
  if (typeof record.startedAt !== "number") record.startedAt = Date.now();
  record.meetingId ??= mixpanelService.getMeetingId() ?? undefined;
}

/** Makes a publish the live one of its kind without announcing it. */
export function rememberLivePublish(kind: LivePublishKind, record: LivePublish): void {
  makeLive(kind, record);
  saveLivePublishRecord(kind, record);
}

async function refreshRecord(
  kind: LivePublishKind,
  record: LivePublish,
  refresh: () => Promise<EventProperties | null> | EventProperties | null,
): Promise<void> {
  const refreshed = await refresh();
  if (!refreshed || !heldStarts.has(record) || !isCurrentLivePublish(kind, record)) return;
  const { startedAt, meetingId } = record;
  for (const key of Object.keys(record)) delete record[key];
  Object.assign(record, refreshed, { startedAt }, meetingId && { meetingId });
}

/**
 * Makes a publish the live one of its kind and announces it. The start is held while `refresh` completes the
 * properties and until analytics is ready. A held publish is not stored yet: a page that dies meanwhile
 * would otherwise leave a stop without a start.
 */
export function startLivePublish(
  kind: LivePublishKind,
  record: LivePublish,
  options: { refresh?: () => Promise<EventProperties | null> | EventProperties | null } = {},
): void {
  makeLive(kind, record);
  const room = roomOf(record);
  if (room) markTabPublish(kind, room);
  heldStarts.add(record);
  const flushWhenReady = () => {
    if (heldStarts.has(record)) mixpanelService.onReady(() => flushHeldStart(record));
  };
  if (options.refresh) {
    refreshRecord(kind, record, options.refresh).then(flushWhenReady, flushWhenReady);
  } else {
    flushWhenReady();
  }
}

/** Removes and returns the live publish; its end is the caller's to announce. */
export function takeLivePublish(kind: LivePublishKind, roomId?: string | number | null): LivePublish | null {
  const record = livePublishes.get(kind);
  if (!record || (roomId != null && roomOf(record) !== String(roomId))) return null;
  livePublishes.delete(kind);
  forgetLivePublishRecord(kind, record);
  clearPendingPublishRecord(roomOf(record), record);
  flushHeldStart(record);
  return record;
}

/** Announces the end of a publish that was taken before. */
export function endLivePublish(record: LivePublish, options: EndOptions): void {
  const { endReason, extra, unloading, keepSeatMeeting } = options;
  flushHeldStart(record);
  const stop: EventProperties = { ...record, ...extra, endReason };
  delete stop.startReason;
  if (!mixpanelService.isReady() && typeof stop.startedAt === "number") {
    stop.duration = secondsBetween(stop.startedAt, Date.now());
    delete stop.startedAt;
  }
  trackSafely(MixpanelEvent.DesktopStopPublishing, stop, { unloading, keepSeatMeeting });
}

export function endLivePublishes(
  options: EndOptions & { roomId?: string | number | null; kinds?: readonly LivePublishKind[] },
): void {
  const { roomId, kinds = LIVE_PUBLISH_KINDS, ...endOptions } = options;
  if (roomId != null) clearPendingPublishRecord(String(roomId));
  for (const kind of kinds) {
    const record = takeLivePublish(kind, roomId);
    if (!record) continue;
    endLivePublish(record, endOptions);
    // The next page must neither report it as an orphan nor continue it as if it had not ended.
    if (endOptions.unloading) saveLivePublishRecord(kind, record, true);
  }
}

export function isCurrentLivePublish(kind: LivePublishKind, record: LivePublish): boolean {
  return livePublishes.get(kind) === record;
}

export function mergeIntoLivePublish(
  kind: LivePublishKind,
  record: LivePublish,
  props: EventProperties,
): boolean {
  if (!isCurrentLivePublish(kind, record)) return false;
  Object.assign(record, props);
  return true;
}

/** Continues this tab's publish after a reload; one whose stop went out while unloading starts anew. */
export function resumeLivePublish(kind: LivePublishKind, record: LivePublish): boolean {
  const roomId = roomOf(record);
  if (!roomId) return false;
  const live = livePublishes.get(kind);
  if ((live && roomOf(live) === roomId) || tabPublishKind(roomId) !== kind) return false;
  record.roomId = roomId;
  const stored = readLivePublishRecords().get(roomId);
  const sameAsset =
    !stored?.fields.assetId || typeof record.assetId !== "string" || stored.fields.assetId === record.assetId;
  if (stored?.kind === kind && sameAsset) {
    Object.assign(record, stored.fields);
    if (!stored.ended) {
      if (stored.startedAt !== undefined) record.startedAt = stored.startedAt;
      rememberLivePublish(kind, record);
      return true;
    }
    delete record.meetingId;
  }
  if (stored && !stored.ended) reportOrphanedLivePublishes(roomId);
  record.startReason = "resumed";
  startLivePublish(kind, record);
  return true;
}

/** A new publish in the same room, whose start is still held, says nothing about the one stored before it. */
function isStillLive(stored: LivePublishRecord): boolean {
  const live = livePublishes.get(stored.kind);
  return live !== undefined && roomOf(live) === stored.roomId && isStoredCopyOf(stored, stored.kind, live);
}

/** Closes stored publishes that no page continued, with the time their last heartbeat vouches for. */
export function reportOrphanedLivePublishes(roomId?: string | number | null): number {
  const room = roomId == null ? ALL_ROOMS : String(roomId);
  if (!mixpanelService.isReady()) {
    if (deferredOrphanReports.has(room)) return 0;
    deferredOrphanReports.add(room);
    mixpanelService.onReady(() => {
      deferredOrphanReports.delete(room);
      reportOrphanedLivePublishes(roomId);
    });
    return 0;
  }
  const records = readLivePublishRecords();
  let sent = 0;
  for (const [storedRoom, stored] of records) {
    if ((room !== ALL_ROOMS && storedRoom !== room) || isStillLive(stored)) continue;
    records.delete(storedRoom);
    if (stored.ended) continue;
    const { startedAt, lastAliveAt, savedAt, fields } = stored;
    trackSafely(MixpanelEvent.DesktopStopPublishing, {
      ...fields,
      roomId: storedRoom,
      endReason: "orphan",
      endedBy: "orphan",
      ...(startedAt !== undefined && {
        duration: secondsBetween(startedAt, lastAliveAt ?? savedAt),
        durationEstimated: true,
      }),
    });
    sent += 1;
  }
  writeLivePublishRecords(records);
  return sent;
}

/** Called by every publisher heartbeat, so that an orphan's duration is known. */
export function touchLivePublishes(): void {
  if (livePublishes.size === 0) return;
  const records = readLivePublishRecords();
  let touched = false;
  for (const [kind, record] of livePublishes) {
    const stored = records.get(roomOf(record));
    if (!isStoredCopyOf(stored, kind, record) || stored.ended) continue;
    stored.lastAliveAt = Date.now();
    touched = true;
  }
  if (touched) writeLivePublishRecords(records);
}

/** Remembers a switch that the service may still refuse, with the publish to go back to. */
export function setPendingPublishRecord(record: LivePublish, previous?: PreviousPublish | null): void {
  pendingPublish = { record, ...(previous && { previous }) };
}

export function clearPendingPublishRecord(roomId?: string | null, record?: LivePublish | null): void {
  if (!pendingPublish) return;
  const asked = roomId != null || record != null;
  const matches = record === pendingPublish.record || roomId === roomOf(pendingPublish.record);
  if (!asked || matches) pendingPublish = null;
}

function sameStream(a: unknown, b: string): boolean {
  return typeof a === "string" && isSameStorageKey(a, b);
}

function fieldsOf(payload: unknown): EventProperties {
  return typeof payload === "object" && payload !== null ? (payload as EventProperties) : {};
}

/** The service confirmed the switch: there is nothing left to go back to. */
function settlePendingPublish(roomId: unknown, assetId?: unknown, drm?: boolean): void {
  if (!pendingPublish) return;
  const { record } = pendingPublish;
  if (roomId != null && String(roomId) !== roomOf(record)) return;
  if (typeof assetId === "string" && assetId && !sameStream(record.assetId, assetId)) return;
  pendingPublish = null;
  if (drm !== undefined) record.drm = drm;
}

/** The service refused the switch: the new publish ends and the one before it starts again. */
export function refusePendingPublish(payload?: unknown): boolean {
  if (!pendingPublish) return false;
  const { record, previous } = pendingPublish;
  const { roomId, assetId } = fieldsOf(payload);
  if (roomId != null && String(roomId) !== roomOf(record)) return false;
  if (typeof assetId === "string" && assetId && !sameStream(record.assetId, assetId)) return false;
  pendingPublish = null;
  const kind = kindOf(record);
  if (!kind || !takeLivePublish(kind)) return false;
  endLivePublish(record, { endReason: "refused", keepSeatMeeting: previous !== undefined });
  if (previous) {
    const { startedAt: _startedAt, endReason: _endReason, endCause: _endCause, ...again } = previous.record;
    startLivePublish(previous.kind, { ...again, startReason: "switch-refused" });
  }
  return true;
}

/** For the page's event channel while a presenting view is open. */
export function mediaAnalyticsSocketHandlers(): Record<
  "playback-error" | "dam-source-changed" | "stream-started",
  (payload?: unknown) => void
> {
  return {
    "playback-error": (payload) => {
      refusePendingPublish(payload);
    },
    "dam-source-changed": (payload) => {
      const { roomId, assetId, damStats } = fieldsOf(payload);
      const stats = damStats == null ? undefined : fieldsOf(damStats);
      const drm = stats && Boolean(stats.drmConfig);
      settlePendingPublish(roomId, typeof stats?.assetId === "string" ? stats.assetId : assetId, drm);
    },
    "stream-started": (payload) => {
      const { roomId } = fieldsOf(payload);
      if (roomId != null) settlePendingPublish(roomId);
    },
  };
}

export function normalizeEndReason(value: unknown, fallback: LivePublishEndReason): LivePublishEndReason {
  return END_REASONS.find((reason) => reason === value) ?? fallback;
}

export function endCauseProps(payload: unknown): { endCause?: string } {
  const { cause } = fieldsOf(payload);
  return typeof cause === "string" && cause ? { endCause: cause } : {};
}

if (typeof window !== "undefined") {
  // Registered when the module loads, so that owners who end their publish on the same event find the flag set.
  window.addEventListener("pagehide", ({ persisted }) => {
    if (persisted) return;
    pageIsLeaving = true;
    const kinds = LIVE_PUBLISH_KINDS.filter((kind) => !IS_ENDED_BY_PIPELINE[kind]);
    endLivePublishes({ kinds, endReason: "unload", unloading: true });
  });
}
