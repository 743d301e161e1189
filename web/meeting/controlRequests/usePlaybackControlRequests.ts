import { useCallback, useEffect, useEffectEvent, useState } from "react";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { clearPlaybackRequests, createPlaybackControlRequests } from "./playbackControlRequests";
import {
  askedPlaybackRoomsAtom,
  grantedPlaybackRoomsAtom,
  playbackGrantDialogRoomAtom,
  unavailablePlaybackRoomsAtom,
} from "./playbackRequestStore";

export type PlaybackRequestState = "idle" | "pending" | "granted" | "unavailable";

/** Mounted once per meeting page. The state and the request are those of the active room. */
export function usePlaybackControlRequests(meetingId: string, activeRoomId: string | undefined) {
  const [requests] = useState(() => createPlaybackControlRequests());
  const getActiveRoomId = useEffectEvent(() => activeRoomId);
  useEffect(() => requests.follow(() => getActiveRoomId()), [requests]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another meeting has other requests
  useEffect(() => clearPlaybackRequests, [meetingId]);

  const requestState = useRequestState(activeRoomId ?? "");
  const requestControl = useCallback(() => {
    if (!activeRoomId) return;
    if (requestState === "granted") sharedStore.set(playbackGrantDialogRoomAtom, activeRoomId);
    else void requests.requestControl(activeRoomId);
  }, [requests, activeRoomId, requestState]);
  return { requestState, requestControl, decide: requests.decide };
}

function useRequestState(roomId: string): PlaybackRequestState {
  const isGranted = useAtomValue(grantedPlaybackRoomsAtom).has(roomId);
  const isUnavailable = useAtomValue(unavailablePlaybackRoomsAtom).has(roomId);
  const isAsked = useAtomValue(askedPlaybackRoomsAtom).has(roomId);
  if (isGranted) return "granted";
  if (isUnavailable) return "unavailable";
  return isAsked ? "pending" : "idle";
}
