import type { StreamRecord } from "../../stores/streamRecord";
import type { MediaActivity } from "./mediaProbe";

export type UnhealthyReason = "ws_closed" | "no_media" | "media_stale" | "decode_stale" | "no_stream";

const STALE_MS = 5_000;
/** The first frame can wait for the presenter's next key frame. */
const FIRST_PICTURE_MS = 10_000;
const CONNECTING_GRACE_MS = 60_000;
/** Between two checks of a client; they come every 2 s. */
export const RESUME_GAP_MS = 6_000;

export interface HealthFacts {
  now: number;
  createdAt: number;
  isConnected: boolean;
  /** False in hidden pages and for a moment after: nothing there proves that media is stale. */
  isPageActive: boolean;
  stream: Pick<StreamRecord, "hasVideo" | "hasAudio" | "isConnecting" | "isLoading"> | null;
  activity: MediaActivity;
}

/** For a look at what arrives that was taken just now. */
export function decideUnhealthyReason(facts: HealthFacts): UnhealthyReason | null {
  const { now, createdAt, isConnected, isPageActive, stream, activity } = facts;
  const { mediaConnectedAt, lastInboundActivityAt, lastDecodeActivityAt, hasVideoInbound } = activity;
  const isStale = (since: number, limitMs = STALE_MS) => since > 0 && now - since > limitMs;
  if (!isConnected) return "ws_closed";

  const isStarting =
    Boolean(stream?.isConnecting || stream?.isLoading) && now - createdAt < CONNECTING_GRACE_MS;
  if (isPageActive && lastInboundActivityAt === 0 && isStale(mediaConnectedAt)) return "no_media";
  if (isPageActive && !isStarting) {
    if (isStale(lastInboundActivityAt)) return "media_stale";
    const hasNoPicture = lastDecodeActivityAt === 0 && isStale(mediaConnectedAt, FIRST_PICTURE_MS);
    if (hasVideoInbound && (hasNoPicture || isStale(lastDecodeActivityAt))) return "decode_stale";
  }
  return stream?.hasVideo || stream?.hasAudio || isStarting ? null : "no_stream";
}
