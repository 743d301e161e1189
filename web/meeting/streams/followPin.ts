import { pinEvents } from "../../realtime/events/pin";
import { hear } from "../../realtime/hear";
import { onEachConnection } from "../../realtime/socket";
import { meetingPermissionsAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { meetingRoomStreams } from "./meetingRoomStreams";
import { tellStage } from "./streamsState";

export const showPinFailure = (reason: string) => toast.error("Pin failed", reason, { group: "pin-failed" });

/** Only who may pin has the strip: without it, nobody could go back from their choice to the pinned room. */
function leaveChoice(): void {
  const { pin, shown } = sharedStore.get(stageRoomAtom);
  if (sharedStore.get(meetingPermissionsAtom).canPinStream || shown?.why !== "chosen" || !pin) return;
  tellStage({ type: "wanted", roomId: pin.room.roomId, why: "pinned" });
}

/** Keeps the meeting's pinned room current. Returns the function that ends this. */
export function followPin(): () => void {
  const ends = [
    sharedStore.sub(meetingPermissionsAtom, leaveChoice),
    hear(pinEvents, {
      "pin-room": (room) => {
        meetingRoomStreams.setIsPinning(false);
        meetingRoomStreams.setPinnedRoom(room);
      },
      "pin-room-error": ({ error }) => {
        meetingRoomStreams.setIsPinning(false);
        showPinFailure(error);
      },
    }),
    // The answer to a request is lost with its connection.
    onEachConnection(({ signal }) =>
      signal.addEventListener("abort", () => meetingRoomStreams.setIsPinning(false)),
    ),
  ];
  return () => {
    for (const end of ends) end();
  };
}
