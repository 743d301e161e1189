import { isPositiveNumber } from "../../../lib/numbers";
import {
  type EngineSeek,
  type OpenSeek,
  type PlaybackEngineEffect,
  type PlaybackEngineState,
  type PlaybackPipe,
  type Reduction,
  withoutEffects,
  withPlayIntent,
  withPosition,
} from "./engineState";

const LANDING_SECONDS = 0.5;
/** A real-time seek that ends paused must land closer: its frame stays on screen. */
const PAUSED_WEBRTC_LANDING_SECONDS = 0.1;
/** A channel is still ingesting while the file is this much longer than the playlist. */
const INGEST_GAP_SECONDS = 1;
const EDGE_MARGIN_SECONDS = 0.5;
/** Where a waiting seek lands when its target turns out to lie at or beyond the end. */
const BEFORE_END_SECONDS = 0.1;

export const clearSeek = (state: PlaybackEngineState): PlaybackEngineState =>
  state.seek.kind === "none" ? state : { ...state, seek: { kind: "none" } };

export function beginInFlightSeek(
  state: PlaybackEngineState,
  target: number,
  resumeAfter: boolean,
  issuedAt: number,
  effects: PlaybackEngineEffect[],
): Reduction {
  return {
    state: { ...state, seek: { kind: "in-flight", target, resumeAfter, issuedAt } },
    effects: [{ e: "arm", timer: "seekFallback", issuedAt }, ...effects],
  };
}

const endIngestWait = (seek: EngineSeek): PlaybackEngineEffect[] =>
  seek.kind === "ingest-wait" ? [{ e: "ingestPending", on: false }] : [];

/** Sends the player to its target, or waits for the ingest: a player can't be sent past the end of a channel. */
export function planSeek(
  state: PlaybackEngineState,
  target: number,
  resumeAfter: boolean,
  issuedAt: number,
  seekEffect: PlaybackEngineEffect,
  extra: PlaybackEngineEffect[] = [],
): Reduction {
  const { pipe } = state.mode;
  const { duration, elementDuration } = state.media;
  if (pipe === "dam-mp-live" && isPastIngestEdge(duration, elementDuration, target)) {
    return {
      state: { ...state, seek: { kind: "ingest-wait", target, resumeAfter } },
      effects: [{ e: "ingestPending", on: true }, ...extra],
    };
  }
  return beginInFlightSeek(withPosition(state, target, issuedAt), target, resumeAfter, issuedAt, [
    seekEffect,
    ...endIngestWait(state.seek),
    ...extra,
  ]);
}

export function isPastIngestEdge(
  serverDuration: number | undefined,
  elementDuration: number | undefined,
  target: number,
): boolean {
  return (
    isPositiveNumber(serverDuration) &&
    isPositiveNumber(elementDuration) &&
    serverDuration > elementDuration + INGEST_GAP_SECONDS &&
    target > elementDuration + EDGE_MARGIN_SECONDS
  );
}

export function seekLanded(seek: EngineSeek, position: number, pipe: PlaybackPipe): boolean {
  if (seek.kind === "none") return false;
  if (pipe !== "webrtc") return position >= seek.target - LANDING_SECONDS;
  const window = seek.resumeAfter ? LANDING_SECONDS : PAUSED_WEBRTC_LANDING_SECONDS;
  return Math.abs(position - seek.target) <= window;
}

/** Closes the open seek and plays or pauses as it, or the intent, asks. */
export function finishSeek(state: PlaybackEngineState, closedSeek: OpenSeek, afterSeek = false): Reduction {
  const closed = clearSeek(state);
  if (closedSeek.resumeAfter || state.intent.play) {
    return { state: withPlayIntent(closed, true), effects: [{ e: "video.play" }] };
  }
  return { state: closed, effects: [{ e: "video.pause", ...(afterSeek && { afterSeek }) }] };
}

/** Returns where a waiting seek goes now, or null while it has to wait. */
export function decideDeferredSeek(target: number, duration: number, finalized: boolean): number | null {
  if (!isPositiveNumber(duration)) return null;
  if (duration >= target + EDGE_MARGIN_SECONDS) return target;
  return finalized ? Math.max(0, duration - BEFORE_END_SECONDS) : null;
}

export const isWaitingSeek = (seek: EngineSeek) =>
  seek.kind === "ingest-wait" || seek.kind === "manifest-wait";

export function applyDeferredSeek(
  state: PlaybackEngineState,
  duration: number,
  finalized: boolean,
): Reduction {
  const { seek } = state;
  if (!isWaitingSeek(seek)) return withoutEffects(state);
  const position = decideDeferredSeek(seek.target, duration, finalized);
  if (position === null) return withoutEffects(state);
  const finished = finishSeek(withPosition(state, position), seek);
  return {
    state: finished.state,
    effects: [{ e: "video.seekElement", to: position }, ...endIngestWait(seek), ...finished.effects],
  };
}
