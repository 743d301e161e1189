import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { combineEnds } from "../../lib/combineEnds";
import { isFiniteNumber, isPositiveNumber, roundTo } from "../../lib/numbers";
import { type PlaybackAnalyticsContext, pausedRecently } from "../sync/playbackAnalytics";
import { recordPositionAt } from "../sync/playbackRecord";
import type { PlaybackRecordStore } from "../sync/playbackRecordStore";
import { isServerClockSynced, serverNow } from "../sync/serverClock";

const ASSUMED_FPS = 30;
const MOVE_SECONDS = 0.004;
const SETTLED_AFTER_MS = 400;
const TRACKED_FOR_MS = 5000;
const SAMPLE_INTERVAL_MS = 1000;
const SEND_STEADY_AFTER_MS = 30_000;
const SEND_CHANGED_AFTER_MS = 5000;
const CHANGED_DRIFT_MS = 250;

export interface PlaybackTelemetrySource {
  pipeline: PlaybackAnalyticsContext["pipeline"];
  store: PlaybackRecordStore;
  /** The frame on screen, in file time. */
  shown(): { pos: number; fps: number | null } | null;
  /** How many drift corrections were ever made. */
  corrections?(): number;
  rate?(): number;
}

/** Reports how precisely pauses settle and how far playback drifts. Returns the function that stops it. */
export const runPlaybackTelemetry = (source: PlaybackTelemetrySource): (() => void) =>
  combineEnds(reportPauses(source), reportSyncSamples(source));

function reportPauses({ pipeline, store, shown }: PlaybackTelemetrySource): () => void {
  const { roomId } = store;
  const tracker = new PauseSettleTracker();
  let frameRequest = 0;

  const unsubscribe = store.subscribe(({ record, previous }) => {
    if (!previous || record.state === "playing") tracker.cancel();
    if (record.kind !== "file" || record.state !== "paused" || previous?.state !== "playing") return;
    const actor = pausedRecently(roomId, performance.now()) ? "presser" : "follower";
    const anchorPos = roundTo(record.anchorPos, 3);
    const sample = () => {
      const report = tracker.sample(shown()?.pos, performance.now());
      if (report) {
        mixpanelService.track(MixpanelEvent.PlaybackPauseSettled, {
          pipeline,
          roomId,
          actor,
          anchorPos,
          ...report,
        });
      }
      if (tracker.tracking) frameRequest = requestAnimationFrame(sample);
    };
    tracker.start(record.anchorPos, performance.now(), shown()?.fps);
    cancelAnimationFrame(frameRequest);
    frameRequest = requestAnimationFrame(sample);
  });
  return () => {
    unsubscribe();
    cancelAnimationFrame(frameRequest);
  };
}

function reportSyncSamples({
  pipeline,
  store,
  shown,
  corrections,
  rate,
}: PlaybackTelemetrySource): () => void {
  const throttle = new SyncSampleThrottle();
  let baseline = corrections?.() ?? 0;

  const timer = setInterval(() => {
    const record = store.get();
    if (record?.kind !== "file" || record.state !== "playing" || !isServerClockSynced())
      return throttle.reset();
    const frame = shown();
    if (!frame) return;
    const driftMs = Math.round((frame.pos - recordPositionAt(record, serverNow())) * 1000);
    if (!throttle.shouldSend(driftMs, performance.now())) return;
    const count = corrections?.();
    const rateNow = rate?.();
    mixpanelService.track(MixpanelEvent.PlaybackSyncSample, {
      pipeline,
      roomId: store.roomId,
      driftMs,
      absDriftMs: Math.abs(driftMs),
      ...(count !== undefined && { correctionsSinceLast: Math.max(0, count - baseline) }),
      ...(isFiniteNumber(rateNow) && { rateNow: roundTo(rateNow, 3) }),
    });
    baseline = count ?? 0;
  }, SAMPLE_INTERVAL_MS);
  return () => clearInterval(timer);
}

interface TrackedPause {
  anchor: number;
  startedAt: number;
  fps: number | null;
  last: number | null;
  lastMoveAt: number;
  max: number;
}

/** Follows the shown position after a pause until it stops moving. */
export class PauseSettleTracker {
  private pause: TrackedPause | null = null;

  get tracking(): boolean {
    return this.pause !== null;
  }

  start(anchor: number, now: number, fps?: number | null): void {
    const knownFps = isPositiveNumber(fps) ? fps : null;
    this.pause = { anchor, startedAt: now, fps: knownFps, last: null, lastMoveAt: now, max: 0 };
  }

  cancel(): void {
    this.pause = null;
  }

  /** Returns the report once, when the position has settled or the time is up. */
  sample(pos: number | undefined, now: number) {
    const { pause } = this;
    if (!pause) return null;
    if (isFiniteNumber(pos)) {
      pause.max = Math.max(pause.max, pos);
      if (pause.last === null || Math.abs(pos - pause.last) > MOVE_SECONDS) {
        pause.last = pos;
        pause.lastMoveAt = now;
      }
    }
    const { anchor, startedAt, last, lastMoveAt, max } = pause;
    const settled = last !== null && now - lastMoveAt >= SETTLED_AFTER_MS;
    if (!settled && now - startedAt < TRACKED_FOR_MS) return null;
    this.cancel();
    if (last === null) return null;
    const fps = pause.fps ?? ASSUMED_FPS;
    const frames = (seconds: number) => Math.round(seconds * fps);
    return {
      framesFromAnchor: frames(last - anchor),
      runOnFrames: Math.max(0, frames(max - anchor)),
      jumpBackFrames: frames(max - last),
      msToSettle: Math.round(lastMoveAt - startedAt),
      settled,
      fps: roundTo(fps, 3),
      fpsAssumed: pause.fps === null,
    };
  }
}

/** Lets a steady drift through rarely, and a changed one sooner. */
export class SyncSampleThrottle {
  private last: { at: number; driftMs: number } | null = null;

  shouldSend(driftMs: number, now: number): boolean {
    if (!Number.isFinite(driftMs)) return false;
    if (this.last) {
      const hasChanged = Math.abs(driftMs - this.last.driftMs) >= CHANGED_DRIFT_MS;
      if (now - this.last.at < (hasChanged ? SEND_CHANGED_AFTER_MS : SEND_STEADY_AFTER_MS)) return false;
    }
    this.last = { at: now, driftMs };
    return true;
  }

  reset(): void {
    this.last = null;
  }
}
