import { useEffect } from "react";
import { pinEvents } from "../../realtime/events/pin";
import { onEvents } from "../../realtime/onEvents";
import { useParticipantsMessages } from "../../realtime/useParticipantsMessages";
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

export function useFollowPin(meetingId: string): void {
  const { socket, on, off } = useParticipantsMessages(meetingId);
  useEffect(() => {
    if (!socket) return;
    return onEvents({ on, off }, pinEvents.toPage, {
      "pin-room": takePin,
      "pin-room-error": ({ error }) => {
        meetingRoomStreams.setIsPinning(false);
        toast.error("Pin failed", error);
      },
    });
  }, [socket, on, off]);
}
