import { useCallback, useEffect, useEffectEvent, useState } from "react";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { clearPlaybackRequests, createPlaybackControlRequests } from "./playbackControlRequests";
import {
  askedPlaybackRoomsAtom,
  grantedPlaybackRoomsAtom,
  playbackGrantDialogRoomAtom,
  unavailablePlaybackRoomsAtom,
} from "./playbackRequestStore";

type OwnRequestState = "idle" | "pending";
export type PlaybackRequestState = OwnRequestState | "granted" | "unavailable";

/** Mounted once per meeting page. A request is for the active room. */
export function usePlaybackControlRequests(meetingId: string, activeRoomId: string | undefined) {
  const [requests] = useState(() => createPlaybackControlRequests());
  const getActiveRoomId = useEffectEvent(() => activeRoomId);
  useEffect(() => requests.follow(() => getActiveRoomId()), [requests]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another meeting has other requests
  useEffect(() => clearPlaybackRequests, [meetingId]);

  const askedRooms = useAtomValue(askedPlaybackRoomsAtom);
  const requestState = (roomId: string | undefined): OwnRequestState =>
    roomId && askedRooms.has(roomId) ? "pending" : "idle";
  const requestControl = useCallback(() => {
    if (!activeRoomId) return;
    const isGranted = sharedStore.get(grantedPlaybackRoomsAtom).has(activeRoomId);
    if (isGranted) sharedStore.set(playbackGrantDialogRoomAtom, activeRoomId);
    else void requests.requestControl(activeRoomId);
  }, [requests, activeRoomId]);
  return { requestState, requestControl, decide: requests.decide };
}

/** What the button that asks for control says of the room on the stage. */
export function usePlaybackRequestState(roomId = "", own: OwnRequestState): PlaybackRequestState {
  const isGranted = useAtomValue(grantedPlaybackRoomsAtom).has(roomId);
  const isUnavailable = useAtomValue(unavailablePlaybackRoomsAtom).has(roomId);
  if (isGranted) return "granted";
  return isUnavailable ? "unavailable" : own;
}
