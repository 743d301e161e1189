import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import {
  activeRoomIdAtom,
  availableStreamsAtom,
  isPinningAtom,
  type PinnedRoom,
  pinModeAtom,
  pinnedRoomAtom,
  resetActiveRoomId,
  resetClientsVersion,
  updateClientsVersion,
} from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import type { StreamRecord } from "../../stores/streamRecord";

function setAvailableStreams(streams: StreamRecord[]): void {
  sharedStore.set(availableStreamsAtom, streams);
  mixpanelService.track(MixpanelEvent.MeetingRoomListStreamsUpdated, { streams });
}

export const meetingRoomStreams = {
  /** Going back to the pin shows the pinned room. */
  togglePinMode() {
    const follow = !sharedStore.get(pinModeAtom);
    const pinned = sharedStore.get(pinnedRoomAtom);
    sharedStore.set(pinModeAtom, follow);
    if (follow && pinned) sharedStore.set(activeRoomIdAtom, pinned.roomId);
  },
  setPinnedRoom(room: PinnedRoom | null) {
    sharedStore.set(pinnedRoomAtom, room);
    sharedStore.set(pinModeAtom, room !== null);
  },
  resetPinnedRoom: () => meetingRoomStreams.setPinnedRoom(null),
  setIsPinning: (isPinning: boolean) => sharedStore.set(isPinningAtom, isPinning),

  setActiveRoomId: (roomId: string | null) => sharedStore.set(activeRoomIdAtom, roomId),
  resetActiveRoomId,

  updateClientsVersion,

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
    meetingRoomStreams.setActiveRoomId(null);
    meetingRoomStreams.resetAvailableStreams();
    resetClientsVersion();
  },
} as const;

provideSignOutCleaner("meetingRoomStreams", meetingRoomStreams.clearMeetingRoomStreams);

/** @public */
export const useMeetingRoomStreams = () => meetingRoomStreams;
