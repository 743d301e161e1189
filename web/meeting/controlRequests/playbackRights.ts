import { activeRoomIdAtom, meetingRoleAtom, ownPresentingRoomIdAtom } from "../../stores/meetingRoomState";
import { atom } from "../../stores/sharedStore";
import { grantedPlaybackRoomsAtom } from "./playbackRequestStore";

/** Admins, and whoever presents what the stage shows, steer it without asking. */
export const mustAskForPlaybackControlAtom = atom((get) => {
  const roomId = get(activeRoomIdAtom);
  const isOwnRoom = roomId !== null && roomId === get(ownPresentingRoomIdAtom);
  return get(meetingRoleAtom) !== "admin" && !isOwnRoom;
});

export const lacksPlaybackControlAtom = atom(
  (get) =>
    get(mustAskForPlaybackControlAtom) && !get(grantedPlaybackRoomsAtom).has(get(activeRoomIdAtom) ?? ""),
);
