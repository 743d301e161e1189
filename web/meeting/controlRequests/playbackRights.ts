import { activeRoomIdAtom, isOwnRoomShownAtom, meetingRoleAtom } from "../../stores/meetingRoomState";
import { atom } from "../../stores/sharedStore";
import { grantedPlaybackRoomsAtom } from "./playbackRequestStore";

/** Admins, and whoever presents what the stage shows, steer it without asking. */
export const mustAskForPlaybackControlAtom = atom(
  (get) => get(meetingRoleAtom) !== "admin" && !get(isOwnRoomShownAtom),
);

export const lacksPlaybackControlAtom = atom(
  (get) =>
    get(mustAskForPlaybackControlAtom) && !get(grantedPlaybackRoomsAtom).has(get(activeRoomIdAtom) ?? ""),
);
