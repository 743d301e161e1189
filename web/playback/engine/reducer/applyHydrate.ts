import type { PlaybackRecord } from "../../../realtime/events/playback";
import type { DAMClient } from "../../sync/damClient";
import { engineActionOf, extrapolatePlaybackState } from "../../sync/extrapolation";
import { recordPositionAt } from "../../sync/playbackRecord";
import { serverNow } from "../../sync/serverClock";
import { leftPlaybackOf } from "../leftPlayback";
import {
  type PlaybackEngineEffect,
  type PlaybackEngineSnapshot,
  type PlaybackEngineState,
  playbackPipeFor,
  type Reduction,
} from "./engineState";
import { beginInFlightSeek } from "./seekLifecycle";

export function applyHydrate(previous: PlaybackEngineState, snapshot: PlaybackEngineSnapshot): Reduction {
  const { videoTime: target, updatedAt, mode, media } = snapshot;
  const resumeAfter = snapshot.action ? !pausedFromSnapshot(snapshot) : snapshot.intent.play;
  const state: PlaybackEngineState = {
    ...previous,
    intent: { ...snapshot.intent, play: resumeAfter },
    mode,
    media,
    anchor: { assetTime: target, stampedAt: updatedAt },
  };
  if (!snapshot.hlsReady) {
    return {
      state: { ...state, seek: { kind: "manifest-wait", target, resumeAfter } },
      effects: [{ e: "hls.startLoad", at: target }],
    };
  }
  const showFrame: PlaybackEngineEffect[] = resumeAfter ? [] : [{ e: "forceDecode" }];
  return beginInFlightSeek(state, target, resumeAfter, updatedAt, [
    { e: "hls.seek", to: target },
    ...showFrame,
  ]);
}

/** A player that comes back to a stream resumes as it was, unless the stream has acted since. */
export function pausedFromSnapshot(snapshot: PlaybackEngineSnapshot): boolean {
  const { action, videoTime, lastWasPlaying, lastWasPlayingAt = 0 } = snapshot;
  const { actionUpdatedAt = snapshot.updatedAt } = snapshot;
  if (action === "pause" && videoTime === 0) return true;
  return lastWasPlaying === undefined || actionUpdatedAt > lastWasPlayingAt
    ? action === "pause"
    : !lastWasPlaying;
}

/** The room's record wins; without one, the stream data of the watch reply stand in for it. */
export function buildHydrateSnapshot(
  client: DAMClient,
  playerReady: boolean,
  record: PlaybackRecord | null,
): PlaybackEngineSnapshot {
  const data = client.getDAMStreamData();
  const { videoTime = 0, updatedAt = 0, isLooping = false } = data;
  const now = serverNow();
  const duration = client.getDuration();
  const common = {
    mode: playbackPipeFor(client),
    media: { duration, live: !client.isVODMode },
    hlsReady: playerReady,
  };

  if (record) {
    const play = record.state === "playing";
    return {
      ...common,
      intent: { play, loop: record.loop },
      action: play ? "play" : "pause",
      actionUpdatedAt: record.anchorServerMs,
      videoTime: recordPositionAt(record, now),
      updatedAt: now,
    };
  }

  const action = engineActionOf(data.action);
  return {
    ...common,
    ...extrapolatePlaybackState({ action, videoTime, updatedAt, now, duration, isLooping }),
    intent: { play: action === "play", loop: isLooping },
    action,
    actionUpdatedAt: updatedAt,
    ...leftPlaybackOf(client),
  };
}
