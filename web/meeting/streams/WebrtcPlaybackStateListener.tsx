import { useEffect } from "react";
import { followPlaybackStates } from "./playbackStateListener";

/** Follows the real-time files of a meeting, as `streamsConnection.ts` already does before the interface is there. */
function useWebrtcPlaybackStateListener(meetingId: string): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another meeting has other rooms
  useEffect(followPlaybackStates, [meetingId]);
}

export function WebrtcPlaybackStateListener({ meetingId }: { meetingId: string }) {
  useWebrtcPlaybackStateListener(meetingId);
  return null;
}
