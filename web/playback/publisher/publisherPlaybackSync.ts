import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { errorMessage } from "../../lib/errorMessage";
import { isFiniteNumber, roundTo } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { DEFAULT_FRAME_DURATION } from "../sync/frameMath";
import type { PlaybackRecordChannel, PublisherPlaybackReport } from "../sync/playbackRecordChannel";
import {
  diffRecordAgainstPlayerClamped,
  type PlayerDiff,
  type SimplePlayerState,
} from "../sync/reconcilePlaybackRecord";
import { serverNow } from "../sync/serverClock";

/** The service takes a real-time publisher for stalled after three of these have failed to arrive. */
export const PERIODIC_ACK_MS = 2000;

const PAUSED_ANCHOR_TOLERANCE_SECONDS = 0.004;
const BELOW_REAL_TIME_WINDOW_MS = 10_000;
const BELOW_REAL_TIME_RATIO = 0.9;

/** The player of a page that presents a file. */
export interface PublisherPlayer {
  /** Records of the other one are ignored. */
  pipe: PlaybackRecord["pipe"];
  isForSource?(record: PlaybackRecord): boolean;
  /** Seconds. */
  frameDuration?(): number | null;
  /** Null while there is nothing to drive. */
  getLocal(): SimplePlayerState | null;
  apply(action: PlayerDiff, record: PlaybackRecord): unknown;
  getReport(): PublisherPlaybackReport;
  /** Null for none: then only records are acknowledged. */
  periodicAckMs: number | null;
}

/**
 * Makes a publisher's player follow its room's record, and acknowledges each record with the position that the
 * player really has. One record is applied at a time; of those that arrive meanwhile, only the newest.
 */
export function runPublisherPlaybackSync(
  channel: PlaybackRecordChannel,
  roomId: string,
  player: PublisherPlayer,
  signal: AbortSignal,
): { ackNow(): void } {
  let pending: PlaybackRecord | null = null;
  let isDraining = false;
  /** The paused anchor that the player was last put on. */
  let restedOn: string | null = null;

  const counts = (record: PlaybackRecord | null): record is PlaybackRecord =>
    !signal.aborted && record?.kind === "file" && record.pipe === player.pipe;

  function ackNow(): void {
    if (counts(channel.get(roomId))) void channel.ack(roomId, player.getReport());
  }

  function reseekPausedToAnchor(
    diff: PlayerDiff,
    record: PlaybackRecord,
    local: SimplePlayerState,
  ): PlayerDiff {
    const former = restedOn;
    restedOn = record.state === "paused" ? `${record.epoch}:${record.anchorPos}` : null;
    // A frame step moves the anchor by less than the general tolerance.
    const isOffAnchor =
      restedOn !== null &&
      restedOn !== former &&
      !local.isPlaying &&
      Math.abs(local.currentTime - record.anchorPos) >= PAUSED_ANCHOR_TOLERANCE_SECONDS;
    return isOffAnchor && !diff.action ? { ...diff, action: "seek", position: record.anchorPos } : diff;
  }

  function actionFor(record: PlaybackRecord, local: SimplePlayerState): PlayerDiff {
    const frameDuration = player.frameDuration?.() ?? DEFAULT_FRAME_DURATION;
    const diff = diffRecordAgainstPlayerClamped(record, local, serverNow(), frameDuration);
    return reseekPausedToAnchor(diff, record, local);
  }

  async function drain(): Promise<void> {
    if (isDraining) return;
    isDraining = true;
    while (pending) {
      const record = pending;
      pending = null;
      if (!counts(channel.get(roomId)) || player.isForSource?.(record) === false) continue;
      const local = player.getLocal();
      if (!local) continue;
      const action = actionFor(record, local);
      try {
        if (action.action || action.loop !== undefined) await player.apply(action, record);
      } catch (error) {
        console.warn("[playback-record] publisher apply failed:", errorMessage(error));
      }
      ackNow();
    }
    isDraining = false;
  }

  function take(record: PlaybackRecord | null): void {
    if (!counts(record)) return;
    pending = record;
    queueMicrotask(() => void drain());
  }

  const detectBelowRealTime = createBelowRealTimeDetector();
  function acknowledgePeriodically(): void {
    const record = channel.get(roomId);
    if (!counts(record)) return;
    if (record.state === "playing" || record.state === "stalled") ackNow();
    if (record.state !== "playing") return;
    const { reportedPos: position, duration } = player.getReport();
    const rate = detectBelowRealTime(`${record.epoch}:${record.version}`, position, Date.now());
    if (rate === null) return;
    mixpanelService.track(MixpanelEvent.PublisherPlaybackBelowRealTime, {
      pipe: record.pipe,
      roomId,
      rate: roundTo(rate, 2),
      position,
      duration,
    });
  }

  const { periodicAckMs } = player;
  const timer = periodicAckMs === null ? undefined : setInterval(acknowledgePeriodically, periodicAckMs);
  const unsubscribe = channel.store(roomId).subscribe(({ record }) => take(record));
  const unwatch = channel.watch(roomId);
  signal.addEventListener("abort", () => {
    clearInterval(timer);
    unsubscribe();
    unwatch();
  });
  take(channel.get(roomId));
  return { ackNow };
}

/** Returns a function that is fed positions, and gives the playback rate once for each key that is too slow. */
export function createBelowRealTimeDetector() {
  let last: { key: string; position: number; atMs: number } | undefined;
  let reportedKey: string | undefined;
  return (key: string, position: number | undefined, atMs: number): number | null => {
    if (!isFiniteNumber(position)) return null;
    const former = last?.key === key && position >= last.position ? last : undefined;
    if (former && atMs - former.atMs < BELOW_REAL_TIME_WINDOW_MS) return null;
    last = { key, position, atMs };
    if (!former || key === reportedKey) return null;
    const rate = ((position - former.position) * 1000) / (atMs - former.atMs);
    if (rate >= BELOW_REAL_TIME_RATIO) return null;
    reportedKey = key;
    return rate;
  };
}
