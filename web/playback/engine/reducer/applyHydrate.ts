import type { PlaybackRecord } from "../../../realtime/events/playback";
import type { DAMClient } from "../../sync/damClient";
import { positionFromRecord } from "../../sync/extrapolation";
import {
  type PlaybackEngineEffect,
  type PlaybackEngineSnapshot,
  type PlaybackEngineState,
  playbackPipeFor,
  type Reduction,
} from "./engineState";
import { beginInFlightSeek } from "./seekLifecycle";

export function applyHydrate(previous: PlaybackEngineState, snapshot: PlaybackEngineSnapshot): Reduction {
  const { videoTime: target, intent, mode, media } = snapshot;
  const { play: resumeAfter } = intent;
  const state: PlaybackEngineState = { ...previous, intent, mode, media, position: target };
  if (!snapshot.hlsReady) {
    return {
      state: { ...state, seek: { kind: "manifest-wait", target, resumeAfter } },
      effects: [{ e: "hls.startLoad", at: target }],
    };
  }
  const showFrame: PlaybackEngineEffect[] = resumeAfter ? [] : [{ e: "forceDecode" }];
  return beginInFlightSeek(state, target, resumeAfter, [{ e: "hls.seek", to: target }, ...showFrame]);
}

export function buildHydrateSnapshot(
  client: DAMClient,
  playerReady: boolean,
  record: PlaybackRecord | null,
): PlaybackEngineSnapshot {
  const { position, playing } = positionFromRecord(record, client);
  return {
    mode: playbackPipeFor(client),
    media: { duration: client.getDuration(), live: !client.isComplete },
    hlsReady: playerReady,
    intent: { play: playing, loop: (record?.loop ?? client.getDAMStreamData().isLooping) === true },
    videoTime: position,
  };
}
