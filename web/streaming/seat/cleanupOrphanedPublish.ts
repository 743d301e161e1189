import {
  getStoredPublisherRoomId,
  publisherRoomIdAtom,
  storePublisherRoomId,
} from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import {
  getStoredBufferedSource,
  pendingStopRecord,
  serverUrlRecord,
  storeBufferedSource,
} from "../store/publisherRecords";

export interface OrphanTraces {
  isPublishing: boolean;
  /** The room whose seat an earlier page could not give back. */
  pendingRoom: string | null;
  /** The room that an earlier page published into when it went. */
  storedRoom: string | null;
  /** This tab presented a buffered file there, which goes on after a reload. */
  isResumable?: boolean;
}

/**
 * The room of the publish that an earlier page left behind. A later publish has replaced the room of a
 * pending stop.
 */
export function orphanedRoom({
  isPublishing,
  pendingRoom,
  storedRoom,
  isResumable,
}: OrphanTraces): string | null {
  if (isPublishing || (isResumable && storedRoom && storedRoom !== pendingRoom)) return null;
  return storedRoom ?? pendingRoom;
}

export interface OrphanDeps {
  stopEngine: () => Promise<unknown>;
  /** Keeps a record of the room until its seat is known to be free. */
  giveBackSeat: (roomId: string) => Promise<unknown>;
  reportOrphanedPublishStop: (roomId: string) => void;
}

/** Runs once, when it is known who is signed in. Returns whether there was anything to end. */
export async function cleanupOrphanedPublish({
  stopEngine,
  giveBackSeat,
  reportOrphanedPublishStop,
}: OrphanDeps): Promise<boolean> {
  const roomId = orphanedRoom({
    isPublishing: sharedStore.get(publisherRoomIdAtom) !== null,
    pendingRoom: pendingStopRecord.read(),
    storedRoom: getStoredPublisherRoomId(),
    isResumable: getStoredBufferedSource() !== null,
  });
  if (!roomId) return false;
  pendingStopRecord.write(roomId);
  storePublisherRoomId(null);
  storeBufferedSource(null);
  serverUrlRecord.write(null);
  reportOrphanedPublishStop(roomId);
  // The engine first: it may still be sending the presenter's screen.
  try {
    await stopEngine();
  } catch (error) {
    console.warn("[useStreamingConnection] Orphan cleanup: stopJanusPublishing failed:", error);
  }
  await giveBackSeat(roomId);
  return true;
}
