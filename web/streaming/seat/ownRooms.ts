type RoomIdGetter = () => string | null | undefined;

/** Of what a page presents beside its own seat. */
const getters = new Set<RoomIdGetter>();

/** Returns the function that removes it. */
export function registerOwnRoomIdGetter(getRoomId: RoomIdGetter): () => void {
  getters.add(getRoomId);
  return () => void getters.delete(getRoomId);
}

/**
 * Whether a notice about a room is meant for another publisher of this page. What a refusal ends is up to `heldSeat.ts`,
 * which ignores any other room than its own.
 */
export const isRoomOwnedByOtherLocalPublisher = (roomId: string, ownRoomId: string | undefined): boolean =>
  roomId !== ownRoomId && [...getters].some((getRoomId) => getRoomId() === roomId);
