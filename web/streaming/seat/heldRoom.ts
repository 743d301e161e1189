import { heldRoomAtom } from "../../stores/activityState";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { forgetRoom, setPublisherRoomId } from "../store/presentationSetters";
import { showStreamLapsed } from "../store/streamNotices";
import { ownSeat } from "./ownSeat";

/**
 * The panels show the file that the service lists as the participant's own, also when another page of theirs presents
 * it. One whose upload may be cut off counts as unfinished.
 */
export const joinRoom = (roomId: string, source: SelectedSource): void =>
  sharedStore.set(heldRoomAtom, (held) =>
    held?.roomId === roomId
      ? { ...held, source }
      : {
          roomId,
          pipeline: "buffered",
          source,
          isUnfinished: true,
          isElsewhere: ownSeat.record()?.roomId !== roomId,
        },
  );

export const noteFinished = (roomId: string): void =>
  sharedStore.set(heldRoomAtom, (held) =>
    held?.roomId === roomId ? { ...held, isUnfinished: false } : held,
  );

/**
 * A file that another page of the participant presents has ended; `isLost` if that page was closed, or lost its
 * connection. What this page presents ends with its seat.
 */
export function leaveJoinedRoom(roomId: string, isLost = false): void {
  if (ownSeat.record()) return;
  if (isLost && sharedStore.get(heldRoomAtom)?.roomId === roomId) showStreamLapsed();
  forgetRoom(roomId);
}

/** What the page before this one presented is over. Empties `heldRoomAtom`, too. */
export const forgetStoredRoom = (): void => setPublisherRoomId(null);
