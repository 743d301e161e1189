import type { StreamRecord } from "../../stores/streamRecord";
import { type MediaActivity, PROBE_INTERVAL_MS } from "./mediaProbe";

export type UnhealthyReason = "ws_closed" | "no_media" | "media_stale" | "decode_stale" | "no_stream";

const STALE_MS = 5_000;
/** The first frame can wait for the presenter's next key frame. */
const FIRST_PICTURE_MS = 10_000;
const CONNECTING_GRACE_MS = 60_000;
/** How long a page may be too busy to look at what arrives. */
const BUSY_LIMIT_MS = 10_000;
/** Between two checks of a client; they come every 2 s. */
export const RESUME_GAP_MS = 6_000;

export interface HealthFacts {
  now: number;
  createdAt: number;
  isConnected: boolean;
  /** False in hidden pages and for a moment after: nothing there proves that media is stale. */
  isPageActive: boolean;
  stream: Pick<StreamRecord, "hasVideo" | "hasAudio" | "isConnecting" | "isLoading"> | null;
  activity: Omit<MediaActivity, "bytesReceived" | "framesDecoded">;
}

export function decideUnhealthyReason(facts: HealthFacts): UnhealthyReason | null {
  const { now, createdAt, isConnected, isPageActive, stream, activity } = facts;
  const { mediaConnectedAt, lastInboundActivityAt, lastDecodeActivityAt, hasVideoInbound } = activity;
  const isOlder = (since: number, at: number, limitMs = STALE_MS) => since > 0 && at - since > limitMs;
  // Stale readings from a page that was blocked for seconds do not mean that video was lost.
  const lookedUntil = Math.max(activity.lookedAt + PROBE_INTERVAL_MS, now - BUSY_LIMIT_MS);
  const isStale = (since: number, limitMs = STALE_MS) => isOlder(since, Math.min(now, lookedUntil), limitMs);
  if (!isConnected) return "ws_closed";

  const isStarting =
    Boolean(stream?.isConnecting || stream?.isLoading) && now - createdAt < CONNECTING_GRACE_MS;
  if (isPageActive && lastInboundActivityAt === 0 && isOlder(mediaConnectedAt, now)) return "no_media";
  if (isPageActive && !isStarting) {
    if (isStale(lastInboundActivityAt)) return "media_stale";
    const hasNoPicture = lastDecodeActivityAt === 0 && isStale(mediaConnectedAt, FIRST_PICTURE_MS);
    if (hasVideoInbound && (hasNoPicture || isStale(lastDecodeActivityAt))) return "decode_stale";
  }
  return stream?.hasVideo || stream?.hasAudio || isStarting ? null : "no_stream";
}
