import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import {
  availableStreamsAtom,
  isPinningAtom,
  type PinnedRoom,
  pinModeAtom,
  pinnedRoomIdAtom,
} from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import type { StreamRecord } from "../../stores/streamRecord";
import { tellStage } from "./streamsState";

function setAvailableStreams(streams: StreamRecord[]): void {
  sharedStore.set(availableStreamsAtom, streams);
  mixpanelService.track(MixpanelEvent.MeetingRoomListStreamsUpdated, { streams });
}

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

  addAvailableStream(record: StreamRecord) {
    const streams = sharedStore.get(availableStreamsAtom);
    if (!streams.some((known) => known.id === record.id)) setAvailableStreams([...streams, record]);
  },
  removeAvailableStream(id: string | null) {
    setAvailableStreams(sharedStore.get(availableStreamsAtom).filter((known) => known.id !== id));
  },
  resetAvailableStreams: () => sharedStore.set(availableStreamsAtom, []),

  clearMeetingRoomStreams() {
    meetingRoomStreams.resetPinnedRoom();
    meetingRoomStreams.resetActiveRoomId();
    meetingRoomStreams.resetAvailableStreams();
  },
} as const;

provideSignOutCleaner("meetingRoomStreams", meetingRoomStreams.clearMeetingRoomStreams);

/** @public */
export const useMeetingRoomStreams = () => meetingRoomStreams;
