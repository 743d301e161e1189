import { pinEvents } from "../../realtime/events/pin";
import { meetingEventsOf } from "../../realtime/meetingEvents";
import { onEvents } from "../../realtime/onEvents";
import { onSocketChange } from "../../realtime/socket";
import { liveRoomIdsAtom, type PinnedRoom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { meetingRoomStreams } from "../state/meetingRoomStreams";

/** A new pin moves everybody, whatever they had chosen before. */
function takePin(room: PinnedRoom | null): void {
  meetingRoomStreams.setIsPinning(false);
  meetingRoomStreams.setPinnedRoom(room);
  const isLive = room && sharedStore.get(liveRoomIdsAtom)?.includes(room.roomId);
  if (isLive) meetingRoomStreams.setActiveRoomId(room.roomId);
}

/** Puts the pinned room on the stage. Returns the function that ends this. */
export function followPin(): () => void {
  let followed: unknown = null;
  let unsubscribe = () => {};
  const stopFollowing = onSocketChange((socket) => {
    if (socket === followed) return;
    unsubscribe();
    followed = socket;
    if (!socket) return;
    unsubscribe = onEvents(meetingEventsOf(socket), pinEvents.toPage, {
      "pin-room": takePin,
      "pin-room-error": ({ error }) => {
        meetingRoomStreams.setIsPinning(false);
        toast.error("Pin failed", error);
      },
    });
  });
  return () => {
    stopFollowing();
    unsubscribe();
  };
}
