import { useEffect } from "react";
import { frameDurationsOf } from "../../playback/sync/frameMath";
import { playbackRegistry } from "../../playback/sync/playbackRegistry";
import {
  clearRoomPlayback,
  roomPlaybackStatesAtom,
  setRoomPlaybackState,
} from "../../playback/sync/playbackState";
import { publisherEvents } from "../../realtime/events/publisher";
import { streamEvents, type WebrtcPlaybackState } from "../../realtime/events/streams";
import { onEvents } from "../../realtime/onEvents";
import { useParticipantsMessages } from "../../realtime/useParticipantsMessages";
import { sharedStore } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";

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

/** Follows what the presenters of real-time files report. It must listen before the first stream is watched. */
export function useWebrtcPlaybackStateListener(meetingId: string): void {
  const { socket } = useParticipantsMessages(meetingId);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another meeting has other rooms
  useEffect(
    () => () => {
      sharedStore.set(roomPlaybackStatesAtom, new Map());
      playbackRegistry.clearAll();
    },
    [meetingId],
  );

  useEffect(() => {
    if (!socket) return;
    const stopStates = onEvents(socket, streamEvents.toPage, { "webrtc-playback-state": takePlaybackState });
    const stopSwitches = onEvents(socket, publisherEvents.toPage, {
      "switch-source": ({ roomId, sourceType }) => {
        if (sourceType && !FILE_SOURCES.includes(sourceType.toLowerCase())) clearRoomPlayback(roomId);
      },
    });
    return () => {
      stopStates();
      stopSwitches();
    };
  }, [socket]);
}
