import { isPositiveNumber } from "../../../lib/numbers";
import { endAction, hasLeftEnd } from "../endLatch";
import { applyEcho } from "./applyEcho";
import { applyHydrate } from "./applyHydrate";
import {
  type ControlEffect,
  type PlaybackEngineCommand,
  type PlaybackEngineState,
  type PlaybackPipe,
  type Reduction,
  withoutEffects,
  withPlayIntent,
  withPosition,
} from "./engineState";
import {
  applyDeferredSeek,
  beginInFlightSeek,
  clearSeek,
  finishSeek,
  isWaitingSeek,
  planSeek,
  seekLanded,
} from "./seekLifecycle";

const LEAST_DEADLINE_DURATION_SECONDS = 0.01;

type Command<Type> = Extract<PlaybackEngineCommand, { t: Type }>;

/** Pure. A command that changes nothing returns the very same state, which callers rely on to skip work. */
export function playbackReducer(previous: PlaybackEngineState, command: PlaybackEngineCommand): Reduction {
  const { state, effects } = reduce(previous, command);
  const isOvertaken =
    state.awaitsRound && (!state.intent.play || state.pressHold || state.seek.kind !== "none");
  return { state: isOvertaken ? { ...state, awaitsRound: false } : state, effects };
}

function reduce(state: PlaybackEngineState, command: PlaybackEngineCommand): Reduction {
  const { intent, anchor, seek } = state;
  const stamp = state.echo.lastLocalActionAt;
  const unchanged = withoutEffects(state);

  switch (command.t) {
    case "play": {
      const next = { ...withPlayIntent(state, true), pressHold: false };
      return beginInFlightSeek(next, anchor.assetTime, false, stamp, [
        { e: "video.play" },
        tellRoom(next, "play"),
      ]);
    }
    case "pause": {
      const { at = anchor.assetTime } = command;
      const next = { ...withPlayIntent(withPosition(clearSeek(state), at), false), pressHold: false };
      return { state: next, effects: [{ e: "video.pause" }, tellRoom(next, "pause")] };
    }
    case "pressHold":
      if (!intent.play || seek.kind !== "none" || state.pressHold) return unchanged;
      return { state: { ...state, pressHold: true }, effects: [{ e: "video.pause" }] };
    case "pressRelease":
      if (!state.pressHold) return unchanged;
      return { state: { ...state, pressHold: false }, effects: intent.play ? [{ e: "video.play" }] : [] };
    case "seek": {
      const { to } = command;
      return planSeek(state, to, intent.play, stamp, { e: "hls.seek", to }, [tellRoom(state, "seek", to)]);
    }
    case "forward":
      return stepFrame(state, "forward", command.to);
    case "previous":
      return stepFrame(state, "backward", command.to);
    case "loop": {
      const next = { ...state, intent: { ...intent, loop: command.on } };
      return { state: next, effects: [tellRoom(next, "loop")] };
    }
    case "end":
      if (state.endLatch.handled || endAction(true, intent.loop) === "hold") return unchanged;
      return {
        state: { ...withPlayIntent(clearSeek(state), true), endLatch: { handled: true }, awaitsRound: true },
        effects: [{ e: "hls.seek", to: 0 }, { e: "awaitRound" }],
      };
    case "round":
      if (!state.awaitsRound) return unchanged;
      return { state: { ...state, awaitsRound: false }, effects: [{ e: "video.play" }] };
    case "elementPlay":
    case "elementPause": {
      const play = command.t === "elementPlay";
      // In both cases the engine itself has paused the element, and the intent must survive it.
      const isOwnPause = !play && (state.pressHold || state.awaitsRound);
      return isOwnPause || play === intent.play ? unchanged : withoutEffects(withPlayIntent(state, play));
    }
    case "echo":
      return command.updatedAt < anchor.stampedAt ? unchanged : applyEcho(state, command);
    case "hydrate": {
      const { snapshot } = command;
      return !snapshot || snapshot.updatedAt < anchor.stampedAt ? unchanged : applyHydrate(state, snapshot);
    }
    case "frame":
      return applyFrame(state, command.pts);
    case "seekResolved":
      return resolveSeek(state, command);
    case "elementBuffering":
      if (command.on === state.elementBuffering) return unchanged;
      return withoutEffects({ ...state, elementBuffering: command.on });
    case "media":
      return applyMedia(state, command);
    case "waitDeadline": {
      if (!isWaitingSeek(seek)) return unchanged;
      const duration = state.media.elementDuration ?? state.media.duration;
      const assumed = Math.max(seek.target, anchor.assetTime, LEAST_DEADLINE_DURATION_SECONDS);
      return applyDeferredSeek(state, isPositiveNumber(duration) ? duration : assumed, true);
    }
  }
}

function tellRoom(
  { intent, anchor }: PlaybackEngineState,
  control: ControlEffect["control"],
  videoTime = anchor.assetTime,
): ControlEffect {
  return { e: "wsControl", control, intent, videoTime };
}

function stepFrame(
  state: PlaybackEngineState,
  direction: "forward" | "backward",
  to = state.anchor.assetTime,
): Reduction {
  const paused = withPlayIntent(state, false);
  const seek = { e: "video.seekElement", to } as const;
  return planSeek(paused, to, false, state.echo.lastLocalActionAt, seek, [tellRoom(paused, direction, to)]);
}

function applyFrame(state: PlaybackEngineState, position: number): Reduction {
  const { seek, anchor, media } = state;
  const { pipe } = state.mode;
  if (seek.kind !== "none") {
    return seekLanded(seek, position, pipe) ? finishSeek(state, seek) : withoutEffects(state);
  }
  // A remote player still delivers frames for a moment after a pause.
  if (pipe === "webrtc" && !state.intent.play && position > anchor.assetTime) return withoutEffects(state);
  const moved = position === anchor.assetTime ? state : withPosition(state, position);
  const rearms = state.endLatch.handled && media.duration > 0 && hasLeftEnd(position, media.duration);
  return withoutEffects(rearms ? { ...moved, endLatch: { handled: false } } : moved);
}

function resolveSeek(state: PlaybackEngineState, { at, fallback }: Command<"seekResolved">): Reduction {
  const { seek } = state;
  if (seek.kind === "none" || isWaitingSeek(seek)) return withoutEffects(state);
  return finishSeek(withPosition(state, at, state.echo.lastLocalActionAt), seek, fallback);
}

function applyMedia(state: PlaybackEngineState, command: Command<"media">): Reduction {
  const { duration, sealed = false } = command;
  const media = {
    duration,
    live: command.live ?? state.media.live,
    elementDuration: command.elementDuration ?? state.media.elementDuration,
    encrypted: command.encrypted ?? state.media.encrypted,
  };
  const completePipe = sealed ? COMPLETE_PIPES[state.mode.pipe] : undefined;
  const mode = { pipe: completePipe ?? state.mode.pipe };
  const next = applyDeferredSeek({ ...state, media, mode }, command.elementDuration ?? duration, sealed);
  if (!completePipe) return next;
  const { anchor, intent } = next.state;
  const transition = { startPosition: anchor.assetTime, play: intent.play, recreate: false } as const;
  return { state: next.state, effects: [...next.effects, { e: "vodTransition", ...transition }] };
}

const COMPLETE_PIPES: Partial<Record<PlaybackPipe, PlaybackPipe>> = {
  "dam-s3-progressive": "dam-s3-vod",
  "dam-mp-live": "dam-mp-vod",
};
