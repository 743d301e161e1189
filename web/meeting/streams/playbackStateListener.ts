import { frameDurationsOf } from "../../playback/sync/frameMath";
import { playbackRegistry } from "../../playback/sync/playbackRegistry";
import {
  clearRoomPlayback,
  roomPlaybackStatesAtom,
  setRoomPlaybackState,
} from "../../playback/sync/playbackState";
import type { WebrtcPlaybackState } from "../../realtime/events/streams";
import { sharedStore } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { notePlaybackNews } from "./watchAnswers";

const FILE_SOURCES: readonly string[] = [SourceType.File, SourceType.DAM];

/** Takes what the presenter of a real-time file reports. */
export function takePlaybackState(state: WebrtcPlaybackState): void {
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
export function takeSourceSwitch(roomId: string, sourceType: string | undefined): void {
  if (sourceType && !FILE_SOURCES.includes(sourceType.toLowerCase())) clearRoomPlayback(roomId);
}

/** Another meeting has other rooms. */
export function forgetPlaybackStates(): void {
  sharedStore.set(roomPlaybackStatesAtom, new Map());
  playbackRegistry.clearAll();
}
