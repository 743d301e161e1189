import { atom } from "../../stores/sharedStore";
import { hasMediaInfo, type PublisherMediaInfo } from "./publisherMediaInfo";

export interface RoomMediaInfo {
  userId?: string;
  info: PublisherMediaInfo;
}

export type PublisherMediaByRoom = Readonly<Record<string, RoomMediaInfo>>;

/** The media info that presenters announced; at most one room per user, and no empty entries. */
export const publisherMediaInfoAtom = atom<PublisherMediaByRoom>({});

export const isMediaInfoKnown = (info: PublisherMediaInfo | null | undefined): info is PublisherMediaInfo =>
  hasMediaInfo(info?.source) || hasMediaInfo(info?.sending);

/** Returns the same map when nothing changed. */
export function mergePublisherMediaInfo(
  map: PublisherMediaByRoom,
  roomId: string | null | undefined,
  mediaInfo: PublisherMediaInfo | null | undefined,
  userId?: string,
): PublisherMediaByRoom {
  if (!roomId) return map;
  const held = map[roomId];
  if (!isMediaInfoKnown(mediaInfo)) {
    if (!held) return map;
    const { [roomId]: _gone, ...rest } = map;
    return rest;
  }
  const entry: RoomMediaInfo = { userId: userId ?? held?.userId, info: mediaInfo };
  const others = Object.entries(map).filter(
    ([room, other]) => room !== roomId && (entry.userId === undefined || other.userId !== entry.userId),
  );
  const isSame =
    held && JSON.stringify(held) === JSON.stringify(entry) && others.length === Object.keys(map).length - 1;
  return isSame ? map : { ...Object.fromEntries(others), [roomId]: entry };
}
