import { combineEnds } from "../../lib/combineEnds";
import { pinEvents } from "../../realtime/events/pin";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { onEachConnection, sendMessage } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { meetingPermissionsAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { meetingRoomStreams } from "./meetingRoomStreams";
import { RETURN_MS } from "./stageRoom";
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
  /** Whom this participant had pinned until the service dropped that with their room. */
  let unpinned = { presenterId: "", until: 0 };
  return combineEnds(
    sharedStore.sub(meetingPermissionsAtom, leaveChoice),
    hear(pinEvents, {
      "pin-room": (room) => {
        const { pin } = sharedStore.get(stageRoomAtom);
        const isOwn = !room && pin?.room.pinnedBy === sharedStore.get(currentUserIdAtom);
        unpinned = { presenterId: (isOwn && pin?.presenterId) || "", until: performance.now() + RETURN_MS };
        meetingRoomStreams.setIsPinning(false);
        meetingRoomStreams.setPinnedRoom(room);
      },
      "pin-room-error": ({ error }) => {
        meetingRoomStreams.setIsPinning(false);
        showPinFailure(error);
      },
    }),
    hear(streamEvents, {
      "stream-started": ({ userId, roomId }) => {
        if (userId !== unpinned.presenterId || performance.now() > unpinned.until) return;
        const pinnedBy = sharedStore.get(currentUserIdAtom);
        sendMessage("pin-room", { pinnedBy, roomId });
      },
    }),
    // The answer to a request is lost with its connection.
    onEachConnection(({ signal }) =>
      signal.addEventListener("abort", () => meetingRoomStreams.setIsPinning(false)),
    ),
  );
}
