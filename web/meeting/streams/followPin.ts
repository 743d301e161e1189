import { pinEvents } from "../../realtime/events/pin";
import { meetingEventsOf } from "../../realtime/meetingEvents";
import { onEvents } from "../../realtime/onEvents";
import { followSocket } from "../../realtime/socket";
import { meetingPermissionsAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { meetingRoomStreams } from "./meetingRoomStreams";
import { tellStage } from "./streamsState";

export const showPinFailure = (reason: string) => toast.error("Pin failed", reason, { group: "pin-failed" });

/** The answer to a request is lost with its connection. */
const forgetRequest = () => meetingRoomStreams.setIsPinning(false);

/** Only who may pin has the strip: without it, nobody could go back from their choice to the pinned room. */
function leaveChoice(): void {
  const { pin, shown } = sharedStore.get(stageRoomAtom);
  if (sharedStore.get(meetingPermissionsAtom).canPinStream || shown?.why !== "chosen" || !pin) return;
  tellStage({ type: "wanted", roomId: pin.room.roomId, why: "pinned" });
}

/** Keeps the meeting's pinned room current. Returns the function that ends this. */
export function followPin(): () => void {
  const stopFollowingRights = sharedStore.sub(meetingPermissionsAtom, leaveChoice);
  const stopFollowingSocket = followSocket((socket) => {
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
  return () => {
    stopFollowingRights();
    stopFollowingSocket();
  };
}
