import { atom } from "../../stores/sharedStore";

/**
 * Live rooms that could not be reached in all attempts, though the service lists them. "Try again" means
 * raising `watchRetryNonceAtom` while such a room is the active one.
 */
export const unreachableRoomIdsAtom = atom<readonly string[]>([]);
