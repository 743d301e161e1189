import { isPinningAtom, type PinnedRoom, pinModeAtom, pinnedRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import { tellStage } from "./streamsState";

export const meetingRoomStreams = {
  /** Going back to the pin shows the pinned room. */
  togglePinMode() {
    const follow = !sharedStore.get(pinModeAtom);
    const roomId = sharedStore.get(pinnedRoomIdAtom);
    sharedStore.set(pinModeAtom, follow);
    if (follow && roomId) tellStage({ type: "wanted", roomId, why: "pinned" });
  },
  setPinnedRoom(room: PinnedRoom | null) {
    sharedStore.set(pinModeAtom, room !== null);
    tellStage({ type: "pinned", room });
  },
  resetPinnedRoom: () => meetingRoomStreams.setPinnedRoom(null),
  setIsPinning: (isPinning: boolean) => sharedStore.set(isPinningAtom, isPinning),

  /** The viewer's own choice, which no list and no repeated pin changes. */
  setActiveRoomId: (roomId: string | null) =>
    tellStage(roomId ? { type: "wanted", roomId, why: "chosen" } : { type: "wishDropped" }),
  resetActiveRoomId: () => tellStage({ type: "wishDropped" }),

  clearMeetingRoomStreams() {
    meetingRoomStreams.resetPinnedRoom();
    meetingRoomStreams.resetActiveRoomId();
  },
} as const;

provideSignOutCleaner("meetingRoomStreams", meetingRoomStreams.clearMeetingRoomStreams);

/** @public */
export const useMeetingRoomStreams = () => meetingRoomStreams;
