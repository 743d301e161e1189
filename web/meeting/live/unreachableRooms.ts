import {
  activeRoomIdAtom,
  liveRoomIdsAtom,
  nextActiveRoom,
  pinnedRoomIdAtom,
} from "../../stores/meetingRoomState";
import { atom, sharedStore } from "../../stores/sharedStore";

/**
 * Live rooms that could not be reached in all attempts, though the service lists them. "Try again" means
 * raising `watchRetryNonceAtom` while such a room is the active one.
 */
export const unreachableRoomIdsAtom = atom<readonly string[]>([]);

/** The room that the viewer last chose in the strip. */
export const chosenRoomIdAtom = atom<string | null>(null);

/**
 * Moves the stage from a room that was given up to another listed one. It stays when there is no other, or when
 * the viewer has chosen that room again. Returns the stop function.
 */
export function leaveUnreachableRooms(): () => void {
  /** Never returned to unasked: two dead rooms would take turns for ever. */
  let abandoned: string[] = [];
  const check = () => {
    const rooms = sharedStore.get(liveRoomIdsAtom) ?? [];
    const active = sharedStore.get(activeRoomIdAtom);
    abandoned = abandoned.filter((roomId) => rooms.includes(roomId));
    if (!active || !sharedStore.get(unreachableRoomIdsAtom).includes(active)) return;
    if (abandoned.includes(active) && sharedStore.get(chosenRoomIdAtom) === active) return;
    const others = rooms.filter((roomId) => roomId !== active && !abandoned.includes(roomId));
    const next = nextActiveRoom(null, others, sharedStore.get(pinnedRoomIdAtom));
    if (!next) return;
    abandoned.push(active);
    sharedStore.set(chosenRoomIdAtom, null);
    sharedStore.set(activeRoomIdAtom, next);
  };
  // After the change is complete: the connection and the list set the active room in the same turn.
  const checkSoon = () => queueMicrotask(check);
  const stops = [
    sharedStore.sub(unreachableRoomIdsAtom, checkSoon),
    sharedStore.sub(liveRoomIdsAtom, checkSoon),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
