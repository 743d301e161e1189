import Hls from "hls.js";
import { backoffMs } from "../../lib/backoff";
import { listen } from "../../lib/listen";
import { isAdvancing } from "../sync/bufferedRanges";

export const LIVE_EDGE_TUNING = {
  baseTargetLatencySec: 0.5,
  maxTargetLatencySec: 3,
  /** Further behind than this, catching up by playback rate takes too long. */
  jumpLatencySec: 6,
  minJumpGainSec: 1,
  jumpCooldownMs: 10_000,
  jumpCooldownMaxMs: 60_000,
  /** A connection that held live for this long may jump at once after an outage. */
  jumpHeldMs: 10_000,
  /** Waiting for this long counts as an outage. */
  longStallMs: 2000,
  targetStepDownAfterMs: 10_000,
  targetStepDownSec: 1,
  caughtUpSec: 0.5,
} as const;

/** Latency and position in seconds. */
export interface LiveJump {
  fromLatencySec: number;
  to: number;
  /** Until the next jump, unless after an outage. */
  cooldownMs: number;
}

const NEVER = Number.NEGATIVE_INFINITY;

/**
 * Keeps a low-latency stream near the live edge. It tunes the target latency, and jumps to the live sync point
 * when the viewer has fallen far behind, less and less often while the connection cannot hold live. Returns the function
 * that ends it.
 */
export function attachLiveEdgeController(
  hls: Hls,
  video: HTMLMediaElement,
  { onJump }: { onJump: (jump: LiveJump) => void },
): () => void {
  const tuning = LIVE_EDGE_TUNING;
  let lastDisturbanceAt = NEVER;
  let lastJumpAt = NEVER;
  let unheldJumps = 0;
  let behindSince: number | undefined;
  let waitingSince: number | undefined;
  let hadOutage = false;

  const cooldownMs = () => backoffMs(unheldJumps + 1, tuning.jumpCooldownMs, tuning.jumpCooldownMaxMs);
  const isLongWait = (now: number) => waitingSince !== undefined && now - waitingSince >= tuning.longStallMs;

  function setTarget(seconds: number, now: number): void {
    hls.targetLatency = seconds;
    lastDisturbanceAt = now;
  }

  /** hls.js raises its target with every stall, without a limit. */
  function capTarget(now: number): void {
    if ((hls.targetLatency ?? 0) > tuning.maxTargetLatencySec) setTarget(tuning.maxTargetLatencySec, now);
  }

  function jumpToLive(latency: number, now: number): void {
    behindSince ??= now - (latency - tuning.jumpLatencySec) * 1000;
    const heldLiveMs = behindSince - lastJumpAt;
    if (heldLiveMs >= tuning.jumpCooldownMaxMs) unheldJumps = 0;
    const isOutage = hadOutage || isLongWait(now);
    const wasHeld = heldLiveMs >= tuning.jumpHeldMs && (isOutage || lastJumpAt === NEVER);
    if (!wasHeld && now < lastJumpAt + cooldownMs()) return;
    if (!isAdvancing(video)) return;
    const position = hls.liveSyncPosition;
    if (position === null || position - video.currentTime < tuning.minJumpGainSec) return;

    if (!wasHeld) unheldJumps += 1;
    lastJumpAt = now;
    behindSince = undefined;
    waitingSince = undefined;
    hadOutage = false;
    const reason = !wasHeld ? "link not holding live" : isOutage ? "after an outage" : "first";
    console.info(
      `[LL live] ${latency.toFixed(2)} s behind live (> ${tuning.jumpLatencySec}, ${reason}) → jump to ${position.toFixed(2)}; next one no sooner than ${cooldownMs() / 1000} s unless after an outage`,
    );
    onJump({ fromLatencySec: latency, to: position, cooldownMs: cooldownMs() });
    video.currentTime = position;
  }

  function tuneTarget(latency: number, target: number, segmentSeconds: number, now: number): void {
    // Beyond this distance hls.js stops catching up by playback rate.
    if (latency - target >= target + segmentSeconds) {
      const raised = Math.min(tuning.maxTargetLatencySec, (latency - segmentSeconds) / 2 + 0.25);
      if (raised > target) setTarget(raised, now);
      return;
    }
    const isCalm =
      latency - target < tuning.caughtUpSec && now - lastDisturbanceAt >= tuning.targetStepDownAfterMs;
    if (isCalm && target > tuning.baseTargetLatencySec) {
      setTarget(Math.max(tuning.baseTargetLatencySec, target - tuning.targetStepDownSec), now);
    }
  }

  hls.on(Hls.Events.LEVEL_UPDATED, (_, { details }) => {
    if (!details.live) return;
    const now = performance.now();
    capTarget(now);
    const { targetLatency, latency } = hls;
    if (targetLatency === null || !(latency > 0)) return;
    if (latency > tuning.jumpLatencySec) jumpToLive(latency, now);
    else tuneTarget(latency, targetLatency, details.targetduration, now);
  });
  hls.on(Hls.Events.ERROR, (_, { details }) => {
    if (details !== Hls.ErrorDetails.BUFFER_STALLED_ERROR) return;
    lastDisturbanceAt = performance.now();
    capTarget(lastDisturbanceAt);
  });
  return listen(video, {
    waiting() {
      if (!video.seeking) waitingSince ??= performance.now();
    },
    playing() {
      hadOutage ||= isLongWait(performance.now());
      waitingSince = undefined;
    },
  });
}
