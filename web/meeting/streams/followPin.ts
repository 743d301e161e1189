import { pinEvents } from "../../realtime/events/pin";
import { meetingEventsOf } from "../../realtime/meetingEvents";
import { onEvents } from "../../realtime/onEvents";
import { followSocket } from "../../realtime/socket";
import { toast } from "../../ui/toast";
import { meetingRoomStreams } from "./meetingRoomStreams";

export const showPinFailure = (reason: string) => toast.error("Pin failed", reason, { group: "pin-failed" });

/** The answer to a request is lost with its connection. */
const forgetRequest = () => meetingRoomStreams.setIsPinning(false);

/** Keeps the meeting's pinned room current. Returns the function that ends this. */
export function followPin(): () => void {
  return followSocket((socket) => {
    const stopListening = onEvents(meetingEventsOf(socket), pinEvents.toPage, {
      "pin-room": (room) => {
        meetingRoomStreams.setIsPinning(false);
        meetingRoomStreams.setPinnedRoom(room);
      },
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
}
