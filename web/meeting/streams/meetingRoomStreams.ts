import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import {
  type AvailableStream,
  activeRoomIdAtom,
  availableStreamsAtom,
  clientsVersionAtom,
  isPinningAtom,
  newClientsVersion,
  type PinnedRoom,
  pinModeAtom,
  pinnedRoomIdAtom,
} from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import { tellStage } from "./streamsState";

/** Clients often change together. */
const VERSION_DELAY_MS = 100;
let versionRenewal: ReturnType<typeof setTimeout> | undefined;

function changeAvailableStreams(change: (held: readonly AvailableStream[]) => readonly AvailableStream[]) {
  const held = sharedStore.get(availableStreamsAtom);
  const streams = change(held);
  if (streams === held) return;
  sharedStore.set(availableStreamsAtom, streams);
  mixpanelService.track(MixpanelEvent.MeetingRoomListStreamsUpdated, { streams });
}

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

  updateClientsVersion() {
    clearTimeout(versionRenewal);
    versionRenewal = setTimeout(
      () => sharedStore.set(clientsVersionAtom, newClientsVersion()),
      VERSION_DELAY_MS,
    );
  },

  addAvailableStream: (stream: AvailableStream) =>
    changeAvailableStreams((held) => (held.some(({ id }) => id === stream.id) ? held : [...held, stream])),
  removeAvailableStream: (removedId: string | null) =>
    changeAvailableStreams((held) => held.filter(({ id }) => id !== removedId)),
  resetAvailableStreams: () => sharedStore.set(availableStreamsAtom, []),

  clearMeetingRoomStreams() {
    meetingRoomStreams.resetPinnedRoom();
    meetingRoomStreams.resetActiveRoomId();
    meetingRoomStreams.resetAvailableStreams();
    clearTimeout(versionRenewal);
    sharedStore.set(clientsVersionAtom, newClientsVersion());
  },
} as const;

provideSignOutCleaner("meetingRoomStreams", meetingRoomStreams.clearMeetingRoomStreams);

export const useMeetingRoomStreams = () => meetingRoomStreams;
