type RoomIdGetter = () => string | null | undefined;

/** Every browser-side publisher of this page tells the room that it publishes into. */
const getters = new Set<RoomIdGetter>();

export function registerOwnRoomIdGetter(getRoomId: RoomIdGetter): () => void {
  getters.add(getRoomId);
  return () => void getters.delete(getRoomId);
}

export function ownRoomOfOtherPublisher(): string | null {
  for (const getRoomId of getters) {
    const roomId = getRoomId();
    if (roomId) return roomId;
  }
  return null;
}

export function isRoomOwnedByOtherLocalPublisher(roomId: string, ownRoomId?: string | null): boolean {
  return roomId !== ownRoomId && [...getters].some((getRoomId) => getRoomId() === roomId);
}
