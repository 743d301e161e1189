import { pinEvents } from "../../realtime/events/pin";
import { meetingEventsOf } from "../../realtime/meetingEvents";
import { onEvents } from "../../realtime/onEvents";
import { followSocket } from "../../realtime/socket";
import {
  activeRoomIdAtom,
  liveRoomIdsAtom,
  type PinnedRoom,
  pinnedRoomIdAtom,
} from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { meetingRoomStreams } from "../state/meetingRoomStreams";

export const showPinFailure = (reason: string) => toast.error("Pin failed", reason, { group: "pin-failed" });

/** The answer to a request is lost with its connection. */
const forgetRequest = () => meetingRoomStreams.setIsPinning(false);

/** A new pin moves everybody, whatever they had chosen before. Returns the function that ends this. */
export function followPin(): () => void {
  /** After a reconnection the pin comes before the list that names its room. */
  let awaited: string | null = null;
  const showWhenLive = () => {
    if (!awaited || !sharedStore.get(liveRoomIdsAtom)?.includes(awaited)) return;
    meetingRoomStreams.setActiveRoomId(awaited);
    awaited = null;
  };
  const takePin = (room: PinnedRoom | null) => {
    const isRepeated = room !== null && room.roomId === sharedStore.get(pinnedRoomIdAtom);
    const active = sharedStore.get(activeRoomIdAtom);
    meetingRoomStreams.setIsPinning(false);
    meetingRoomStreams.setPinnedRoom(room);
    // Every new connection brings the pin again, and viewers may have chosen another presentation since.
    if (isRepeated && active && sharedStore.get(liveRoomIdsAtom)?.includes(active)) return;
    awaited = room?.roomId ?? null;
    showWhenLive();
  };
  // After the change is complete: the list sets the active room in the same turn.
  const stopWaiting = sharedStore.sub(liveRoomIdsAtom, () => queueMicrotask(showWhenLive));
  const stopFollowing = followSocket((socket) => {
    const stopListening = onEvents(meetingEventsOf(socket), pinEvents.toPage, {
      "pin-room": takePin,
      "pin-room-error": ({ error }) => {
        meetingRoomStreams.setIsPinning(false);
        showPinFailure(error);
      },
    });
    socket.on("disconnect", forgetRequest);
    return () => {
      stopListening();
      socket.off("disconnect", forgetRequest);
    };
  });
  return () => {
    stopWaiting();
    stopFollowing();
  };
}
