import { pinEvents } from "../../realtime/events/pin";
import { meetingEventsOf } from "../../realtime/meetingEvents";
import { onEvents } from "../../realtime/onEvents";
import { followSocket } from "../../realtime/socket";
import { liveRoomIdsAtom, type PinnedRoom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { meetingRoomStreams } from "../state/meetingRoomStreams";

export const showPinFailure = (reason: string) => toast.error("Pin failed", reason);

/** A new pin moves everybody, whatever they had chosen before. */
function takePin(room: PinnedRoom | null): void {
  meetingRoomStreams.setIsPinning(false);
  meetingRoomStreams.setPinnedRoom(room);
  const isLive = room && sharedStore.get(liveRoomIdsAtom)?.includes(room.roomId);
  if (isLive) meetingRoomStreams.setActiveRoomId(room.roomId);
}

/** The answer to a request is lost with its connection. */
const forgetRequest = () => meetingRoomStreams.setIsPinning(false);

/** Puts the pinned room on the stage. Returns the function that ends this. */
export const followPin = (): (() => void) =>
  followSocket((socket) => {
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
