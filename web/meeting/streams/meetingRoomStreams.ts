import {
  activeRoomIdAtom,
  isPinningAtom,
  type PinnedRoom,
  pinModeAtom,
  pinnedRoomIdAtom,
} from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import { tellStage } from "./streamsState";

export const meetingRoomStreams = {
  /** Who stops following the pin stays with what is shown; who follows it again sees the pinned room. */
  togglePinMode() {
    const isFollowed = sharedStore.get(pinModeAtom);
    const roomId = sharedStore.get(isFollowed ? activeRoomIdAtom : pinnedRoomIdAtom);
    if (roomId) tellStage({ type: "wanted", roomId, why: isFollowed ? "chosen" : "pinned" });
  },
  setPinnedRoom: (room: PinnedRoom | null) => tellStage({ type: "pinned", room }),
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

export const useMeetingRoomStreams = () => meetingRoomStreams;
