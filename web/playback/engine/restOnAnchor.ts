import { listen } from "../../lib/listen";
import { clamp } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { ReadyState } from "../sync/bufferedRanges";
import { clampBeforeEnd, frameIndexFloor } from "../sync/frameMath";
import { isPausedOffAnchor } from "../sync/pause/pausePositionTracker";
import { declaredFrameRate } from "../sync/timeMapping";
import { filePositionOf } from "./positions";
import type { RuntimeParts } from "./runtimeParts";

/** An anchor that the element cannot reach must not keep it seeking. */
const MAX_SEEKS_PER_RECORD = 2;
/** Browsers disagree on which frame a time this close to a frame boundary shows. */
const BOUNDARY_FRAMES = 0.04;
/** Clear of the boundary even after the paused-frame watcher has nudged the element. */
const SAFE_FRAMES = 0.1;

export const isAtRest = ({ state }: PlaybackRecord): boolean => state === "paused" || state === "ended";

/** Positions are file time. */
export interface RestFacts {
  anchorPos: number;
  duration?: number | null;
  position: number;
  pausedInPlace: boolean;
  frameDuration: number;
  fps: number | null;
}

/** Returns where a paused element has to go to show the room's frame, or null when it shows it already. */
export function decideRestSeek(facts: RestFacts): number | null {
  const { position, pausedInPlace, frameDuration, fps } = facts;
  const anchorTime = clampBeforeEnd(facts.anchorPos, facts.duration, frameDuration);
  const isOff = isPausedOffAnchor({ pausedInPlace, elementTime: position, anchorTime, frameDuration });
  const frame = fps && frameIndexFloor(anchorTime, fps);
  if (!fps || frame === null) return isOff ? anchorTime : null;

  // Controls anchor the room at the middle of a frame, but the service and other players may not.
  const insideFrame = (time: number, margin: number) =>
    clamp(time, frame === 0 ? 0 : (frame + margin) / fps, (frame + 1 - margin) / fps);
  const isOnFrame = insideFrame(position, BOUNDARY_FRAMES) === position;
  return isOff || !isOnFrame ? insideFrame(anchorTime, SAFE_FRAMES) : null;
}

/**
 * Whenever the room stands still, everybody sees the same frame. Echoes alone cannot promise that: a pause
 * may meet an open seek, a load or a clamp near the end. So once nothing else is going on, this puts the
 * element on the record's anchor, however it got to where it is.
 */
export function restOnAnchor({ element, engine, controls, tracker, record: currentRecord }: RuntimeParts) {
  let attempts = { key: "", count: 0 };

  function check({ type }: { type?: string } = {}): void {
    const record = currentRecord();
    const { state } = engine;
    const isBusy =
      state.intent.play || state.seek.kind !== "none" || state.pressHold || controls.controlInFlight();
    if (!record || !isAtRest(record) || isBusy || !element.paused || element.readyState < ReadyState.METADATA)
      return;
    const target = decideRestSeek({
      anchorPos: record.anchorPos,
      duration: record.duration,
      position: filePositionOf(element),
      // The tracker hears of a seek only with its event, and of a pause after this.
      pausedInPlace: (type === "pause" || tracker.pausedInPlace()) && !element.seeking,
      frameDuration: tracker.frameDuration(),
      fps: declaredFrameRate(element),
    });
    if (target === null) return;
    // A refused control moves the element but not the record.
    const key = `${record.epoch}:${record.version}:${controls.count}`;
    attempts = { key, count: key === attempts.key ? attempts.count + 1 : 1 };
    if (attempts.count <= MAX_SEEKS_PER_RECORD) engine.seekElement(target);
  }

  const forgetAttempts = () => {
    attempts = { key: "", count: 0 };
  };
  const dispose = listen(element, {
    seeked: check,
    pause: check,
    loadeddata: check,
    // The last segment of a channel ends a little after its playlist: until it is there, a seek to the last frame
    // falls short.
    durationchange() {
      forgetAttempts();
      check();
    },
    emptied: forgetAttempts,
  });
  return { check, dispose };
}
