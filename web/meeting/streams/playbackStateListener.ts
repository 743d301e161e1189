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

function takePlaybackState(state: WebrtcPlaybackState): void {
  const { roomId, currentTime = 0, duration = 0, isPlaying = false, isLooping = false, sourceType } = state;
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

/** Follows what the presenters of real-time files report. Returns the function that ends this. */
export function followPlaybackStates(): () => void {
  const stopStates = hear(streamEvents, {
    "webrtc-playback-state": (state) => {
      notePlaybackNews(state.roomId);
      takePlaybackState(state);
    },
  });
  const stopSwitches = hear(publisherEvents, {
    "switch-source": ({ roomId, sourceType }) => {
      if (sourceType && !FILE_SOURCES.includes(sourceType.toLowerCase())) clearRoomPlayback(roomId);
    },
  });
  return () => {
    stopStates();
    stopSwitches();
  };
}

/** Another meeting has other rooms. */
export function forgetPlaybackStates(): void {
  sharedStore.set(roomPlaybackStatesAtom, new Map());
  playbackRegistry.clearAll();
}
