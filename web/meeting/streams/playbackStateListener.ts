import { combineEnds } from "../../lib/combineEnds";
import { frameDurationsOf } from "../../playback/sync/frameMath";
import { playbackRegistry } from "../../playback/sync/playbackRegistry";
import {
  clearRoomPlayback,
  roomPlaybackStatesAtom,
  setRoomPlaybackState,
} from "../../playback/sync/playbackState";
import { publisherEvents } from "../../realtime/events/publisher";
import { streamEvents, type WebrtcPlaybackState } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { sharedStore } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { notePlaybackNews } from "./watchAnswers";

const FILE_SOURCES: readonly string[] = [SourceType.File, SourceType.DAM];

/** Takes what the presenter of a real-time file reports. */
function takePlaybackState(state: WebrtcPlaybackState): void {
  const { roomId, currentTime = 0, duration = 0, isPlaying = false, isLooping = false, sourceType } = state;
  notePlaybackNews(roomId);
  if (state.cleared) {
    clearRoomPlayback(roomId);
    return;
  }
  const held = sharedStore.get(roomPlaybackStatesAtom).get(roomId);
  playbackRegistry.duration[roomId] = duration;
  setRoomPlaybackState({
    roomId,
    // The position runs by itself from the first one on.
    currentTime: held?.currentTime ?? currentTime,
    duration,
    isPlaying,
    isBuffering: false,
    isLooping,
    sourceType,
    ...frameDurationsOf(state),
  });
}

/** Of another source than a file there is nothing to follow. */
function takeSourceSwitch({ roomId, sourceType }: { roomId: string; sourceType?: string }): void {
  if (sourceType && !FILE_SOURCES.includes(sourceType.toLowerCase())) clearRoomPlayback(roomId);
}

let holders = 0;
let stopHearing = () => {};

/** Keeps the playback states current until everybody who asked for that has ended it. */
export function followPlaybackStates(): () => void {
  holders += 1;
  if (holders === 1) {
    stopHearing = combineEnds(
      hear(streamEvents, { "webrtc-playback-state": takePlaybackState }),
      hear(publisherEvents, { "switch-source": takeSourceSwitch }),
    );
  }
  return () => {
    holders -= 1;
    if (holders === 0) stopHearing();
  };
}

/** Another meeting has other rooms. */
export function forgetPlaybackStates(): void {
  sharedStore.set(roomPlaybackStatesAtom, new Map());
  playbackRegistry.clearAll();
}
