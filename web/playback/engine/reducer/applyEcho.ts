import { isFiniteNumber } from "../../../lib/numbers";
import { extrapolatePlaybackState } from "../../sync/extrapolation";
import { isPausedOffAnchor } from "../../sync/pause/pausePositionTracker";
import { ROUND_REST_SECONDS } from "../../sync/playbackRecord";
import { type Echo, loopAwareDistance } from "../../sync/reconcilePlaybackRecord";
import { isShortFilm } from "../../sync/shortFilm";
import { DEAD_BAND_SECONDS, SEEK_THRESHOLD_SECONDS, VISIBILITY_THRESHOLD_SECONDS } from "../drift/driftRules";
import {
  type OpenSeek,
  type PlaybackEngineEffect,
  type PlaybackEngineState,
  type Reduction,
  withoutEffects,
  withPosition,
} from "./engineState";
import { clearSeek, planSeek, seekLanded } from "./seekLifecycle";

/** Used for a pause without facts about the paused frame. */
const PAUSE_TOLERANCE_SECONDS = 0.04;
const FROM_PAUSE_SECONDS = 1;

/** Makes the engine follow the room's record. */
export function applyEcho(state: PlaybackEngineState, echo: Echo): Reduction {
  const { seek } = state;
  const { action, videoTime } = echo;
  const loop = echo.isLooping ?? state.intent.loop;

  if (seek.kind === "manifest-wait") {
    const play = !echo.pauseAfterSeek && echo.intent.play;
    return withoutEffects({
      ...state,
      intent: { play, loop },
      anchor: { assetTime: videoTime, stampedAt: echo.updatedAt },
      seek: { kind: "manifest-wait", target: videoTime, resumeAfter: play },
    });
  }

  if (action === "seek") {
    if (!isEchoSeekSatisfied(state, echo)) return applyEchoSeek(state, echo, loop);
  } else if (action && seek.kind !== "none") {
    return interruptSeek(state, seek, echo, loop);
  }
  return followEcho(state, echo, loop);
}

export function isEchoSeekSatisfied(state: PlaybackEngineState, echo: Echo): boolean {
  const bothPlay = echo.intent.play && !echo.pauseAfterSeek && state.intent.play;
  return (
    bothPlay &&
    state.seek.kind === "none" &&
    isFiniteNumber(echo.elementTime) &&
    Math.abs(echo.elementTime - echo.videoTime) <= SEEK_THRESHOLD_SECONDS
  );
}

export function applyEchoSeek(previous: PlaybackEngineState, echo: Echo, loop: boolean): Reduction {
  const { seek } = previous;
  const { videoTime: target, updatedAt } = echo;
  const resume = !echo.pauseAfterSeek && (echo.intent.play || (seek.kind !== "none" && seek.resumeAfter));
  const state = { ...previous, intent: { play: resume, loop } };
  return planSeek(state, target, resume, updatedAt, { e: "hls.seek", to: target });
}

/** A play or pause that meets an open seek closes it. */
function interruptSeek(state: PlaybackEngineState, seek: OpenSeek, echo: Echo, loop: boolean): Reduction {
  const play = echo.action === "play";
  return {
    state: { ...withPosition(clearSeek(state), echo.videoTime, echo.updatedAt), intent: { play, loop } },
    effects: [
      ...(echo.buffered ? [{ e: "hls.seek", to: seek.target } as const] : []),
      { e: play ? "video.play" : "video.pause" },
    ],
  };
}

function followEcho(previous: PlaybackEngineState, echo: Echo, loop: boolean): Reduction {
  const { action, videoTime, elementTime } = echo;
  const { pipe } = previous.mode;
  const isPlayOrPause = action === "play" || action === "pause";
  const play = isPlayOrPause ? action === "play" : echo.intent.play;
  const moved = { ...withPosition(previous, videoTime, echo.updatedAt), intent: { play, loop } };
  const state = pipe !== "webrtc" && seekLanded(moved.seek, videoTime, pipe) ? clearSeek(moved) : moved;

  const effects: PlaybackEngineEffect[] = [];
  if (isPlayOrPause && play !== previous.intent.play)
    effects.push({ e: play ? "video.play" : "video.pause" });
  if (previous.seek.kind !== "none") return { state, effects };
  if (elementTime !== undefined) {
    effects.push(...correctElement(state, echo, elementTime, previous.intent.play));
  } else if (pipe === "webrtc" && action === "pause" && previous.intent.play) {
    // The presenter has stopped and rewound the file.
    if (videoTime <= PAUSE_TOLERANCE_SECONDS) effects.push({ e: "video.seekElement", to: videoTime });
  }
  return { state, effects };
}

function correctElement(
  state: PlaybackEngineState,
  { action, videoTime, updatedAt, now = updatedAt, reason, pauseFrame }: Echo,
  elementTime: number,
  wasPlaying: boolean,
): PlaybackEngineEffect[] {
  const { play, loop } = state.intent;
  const { videoTime: expected } = extrapolatePlaybackState({
    action: play ? "play" : "pause",
    videoTime,
    updatedAt,
    now,
    duration: state.media.duration,
    isLooping: loop,
  });
  const distance = Math.abs(expected - elementTime);
  const to = Math.max(0, expected);
  const visibility = reason === "visibility";

  if (play) {
    const { duration } = state.media;
    const isShortLoop = loop && isShortFilm(duration);
    // The rest between two rounds makes up for as much, without skipping anything.
    const deadBand = isShortLoop ? ROUND_REST_SECONDS : DEAD_BAND_SECONDS;
    const tolerance = visibility ? VISIBILITY_THRESHOLD_SECONDS : deadBand;
    const shortest = loopAwareDistance(expected, elementTime, loop, duration);
    // It would skip or repeat the end of a round, and the rest there brings both together anyway.
    const isAcrossEnd = isShortLoop && !visibility && shortest < distance;
    if (state.awaitsRound || isAcrossEnd || shortest <= tolerance) return [];
    const fromPause = action === "play" && !wasPlaying && distance <= FROM_PAUSE_SECONDS;
    return [
      {
        e: "video.correctDrift",
        to,
        elementTime,
        ...(visibility && { visibility }),
        ...(fromPause && { fromPause }),
      },
    ];
  }
  const isOffFrame = pauseFrame
    ? isPausedOffAnchor({
        pausedInPlace: pauseFrame.pausedInPlace || wasPlaying,
        elementTime,
        anchorTime: videoTime,
        frameDuration: pauseFrame.frameDuration,
      })
    : distance > PAUSE_TOLERANCE_SECONDS;
  const isFar = distance > (visibility ? VISIBILITY_THRESHOLD_SECONDS : SEEK_THRESHOLD_SECONDS);
  return isFar || (action === "pause" && isOffFrame) ? [{ e: "video.seekElement", to }] : [];
}
