import { clearRoomPlayback } from "../../playback/sync/playbackState";
import type { StreamEntry } from "../../realtime/events/streams";
import { currentUserIdAtom } from "../../stores/identityState";
import {
  activeRoomIdAtom,
  liveRoomIdsAtom,
  nextActiveRoom,
  ownBufferedScreenshareDrmAtom,
  ownBufferedScreenshareRoomIdAtom,
  ownPresentingRoomIdAtom,
  pinnedRoomIdAtom,
  roomThumbnailsAtom,
} from "../../stores/meetingRoomState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { entryOfRoom, entryOfUser, NO_STREAMS, omitKeys, type StreamList } from "./streamList";

const streamListCell = atom<StreamList>(NO_STREAMS);

/** Written by this folder only; what follows from the list changes together with it. */
export const streamListAtom = atom((get) => get(streamListCell));
export const streamsAtom = atom((get) => get(streamListCell).streams);
export const activeStreamAtom = atom((get) => entryOfRoom(get(streamListCell), get(activeRoomIdAtom)));

export const isDesktopApp = ({ sourceApp }: StreamEntry): boolean => sourceApp?.toLowerCase() === "desktop";

export function changeStreamList(change: (list: StreamList) => StreamList): void {
  const before = sharedStore.get(streamListCell);
  const list = change(before);
  if (list === before) return;
  sharedStore.set(streamListCell, list);
  if (list.streams === before.streams && list.isLoading === before.isLoading) return;

  const rooms = list.streams.map(({ roomId }) => roomId);
  const active = sharedStore.get(activeRoomIdAtom);
  const presenter = entryOfRoom(before, active)?.userId;
  const movedTo = presenter && entryOfUser(list, presenter)?.roomId;
  sharedStore.set(liveRoomIdsAtom, list.isLoading ? null : rooms);
  sharedStore.set(
    activeRoomIdAtom,
    nextActiveRoom(active, rooms, sharedStore.get(pinnedRoomIdAtom), movedTo),
  );
  // The next presentation may get the same room. It would have this one's thumbnail, by now without its text
  // watermark, and a window would have the seek bar of a file.
  const ended = before.streams
    .filter(({ roomId, userId }) => entryOfRoom(list, roomId)?.userId !== userId)
    .map(({ roomId }) => roomId);
  if (ended.length > 0) sharedStore.set(roomThumbnailsAtom, (held) => omitKeys(held, ended));
  // A list that comes after an outage can name the next one already, and with it came its playback state.
  for (const roomId of ended) if (!rooms.includes(roomId)) clearRoomPlayback(roomId);

  const ownId = sharedStore.get(currentUserIdAtom);
  const own = ownId ? entryOfUser(list, ownId) : undefined;
  const screen = own?.streamType === StreamMode.BufferedScreenshare && !isDesktopApp(own) ? own : undefined;
  sharedStore.set(ownPresentingRoomIdAtom, own?.roomId ?? null);
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, screen?.roomId ?? null);
  sharedStore.set(ownBufferedScreenshareDrmAtom, screen?.drmEnabled === true);
}
