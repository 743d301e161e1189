import { MixpanelEvent } from "./events";
import type { EventProperties } from "./scrubEventProperties";

const MEDIA_DEDUPE_MS = 2_000;
const MEDIA_CAP_PER_MINUTE = 30;
const MEDIA_OPEN_KEYS_MAX = 500;
const MEDIA_CAP_WINDOW_MS = 60_000;
const LAST_EVENT_PRUNE_THRESHOLD = 200;

const {
  DesktopStartPublishing,
  DesktopStopPublishing,
  MeetingRoomStartWatchingStream,
  MeetingRoomStopWatchingStream,
  MeetingRoomDAMPlaybackSummary,
} = MixpanelEvent;

const MEDIA_EVENTS: ReadonlySet<MixpanelEvent> = new Set([
  DesktopStartPublishing,
  DesktopStopPublishing,
  MeetingRoomStartWatchingStream,
  MeetingRoomStopWatchingStream,
  MeetingRoomDAMPlaybackSummary,
]);

export function isMediaEvent(name: MixpanelEvent): boolean {
  return MEDIA_EVENTS.has(name);
}

const CLOSING_EVENT = new Map([
  [DesktopStartPublishing, DesktopStopPublishing],
  [MeetingRoomStartWatchingStream, MeetingRoomStopWatchingStream],
]);
const TWIN_EVENT = new Map([
  ...CLOSING_EVENT,
  ...[...CLOSING_EVENT].map(([start, stop]) => [stop, start] as const),
]);

/** A count for each key, in the order of their first use. */
class OpenCounts {
  private readonly counts = new Map<string, number>();

  add(key: string): void {
    this.counts.set(key, (this.counts.get(key) ?? 0) + 1);
    const oldest = this.counts.keys().next();
    if (this.counts.size > MEDIA_OPEN_KEYS_MAX && !oldest.done) this.counts.delete(oldest.value);
  }

  take(key: string): boolean {
    const count = this.counts.get(key);
    if (count === undefined) return false;
    if (count > 1) this.counts.set(key, count - 1);
    else this.counts.delete(key);
    return true;
  }
}

/** Drops repeats and floods of the media events, but never the one that closes an open start. */
export class MediaEventGuard {
  private readonly lastMediaEvent = new Map<string, number>();
  private readonly mediaEventWindow = new Map<MixpanelEvent, number[]>();
  private readonly openMediaStarts = new OpenCounts();
  private readonly openWatchSummaries = new OpenCounts();

  accepts(name: MixpanelEvent, record: EventProperties): boolean {
    if (!isMediaEvent(name)) return true;
    const now = Date.now();
    const room = record.publisherRoomId ?? record.roomId;
    const roomKey = String(room ?? "");
    const key = [record.streamId, record.assetId, room, record.pipeline, record.sourceKind]
      .map((part) => String(part ?? ""))
      .join("|");
    const eventKey = `${name}|${key}`;

    const lastAt = this.lastMediaEvent.get(eventKey);
    if (lastAt !== undefined && now - lastAt < MEDIA_DEDUPE_MS) return false;

    const closes =
      name === MeetingRoomDAMPlaybackSummary
        ? roomKey !== "" && this.openWatchSummaries.take(roomKey)
        : this.openMediaStarts.take(eventKey);

    const recent = (this.mediaEventWindow.get(name) ?? []).filter((at) => now - at < MEDIA_CAP_WINDOW_MS);
    this.mediaEventWindow.set(name, recent);
    if (!closes && recent.length >= MEDIA_CAP_PER_MINUTE) {
      if (recent.length === MEDIA_CAP_PER_MINUTE) {
        console.warn(`[Mixpanel] ${name} exceeded ${MEDIA_CAP_PER_MINUTE}/min — dropping`);
        // One more entry than the cap marks the burst as reported.
        recent.push(now);
      }
      return false;
    }

    recent.push(now);
    this.lastMediaEvent.set(eventKey, now);
    const twin = TWIN_EVENT.get(name);
    if (twin) this.lastMediaEvent.delete(`${twin}|${key}`);
    const closing = CLOSING_EVENT.get(name);
    if (closing) this.openMediaStarts.add(`${closing}|${key}`);
    if (name === MeetingRoomStartWatchingStream && roomKey) this.openWatchSummaries.add(roomKey);
    this.pruneLastEvents(now);
    return true;
  }

  private pruneLastEvents(now: number): void {
    if (this.lastMediaEvent.size <= LAST_EVENT_PRUNE_THRESHOLD) return;
    for (const [key, at] of this.lastMediaEvent) {
      if (now - at >= MEDIA_DEDUPE_MS) this.lastMediaEvent.delete(key);
    }
  }
}
