import { useEffect } from "react";
import { combineEnds } from "../../lib/combineEnds";
import { removeRoomThumbnail } from "../../overlays/previewThumbnail";
import { type RoomPlaybackStates, roomPlaybackStatesAtom } from "../../playback/sync/playbackState";
import { sharedStore } from "../../stores/sharedStore";
import { onRoomEvent } from "./roomEvents";
import { entryOfRoom, type StreamList } from "./streamList";
import { streamListAtom } from "./streamsState";

/** A file that is still being written grows a little all the time. */
const SAME_FILE_SECONDS = 1;

/** The rooms that show another file than before. */
function roomsWithNewFile(before: RoomPlaybackStates, now: RoomPlaybackStates): string[] {
  return [...now.values()].flatMap(({ roomId, sourceType, duration }) => {
    const held = before.get(roomId);
    const isOther =
      held && (held.sourceType !== sourceType || Math.abs(held.duration - duration) > SAME_FILE_SECONDS);
    return isOther ? [roomId] : [];
  });
}

/** As far as the service has told, by its list and when the room was last to be watched. */
function sourceIn(list: StreamList, roomId: string) {
  const entry = entryOfRoom(list, roomId);
  const asset = entry?.mirisMetadata ?? entry?.damMetadata;
  return [entry?.streamType, asset?.assetId, list.videoRooms.find(({ id }) => id === roomId)?.sourceType];
}

/** The change itself may have been missed, while disconnected. */
function roomsWithNewSource(before: StreamList, now: StreamList): string[] {
  const isOther = (roomId: string) => {
    const former = sourceIn(before, roomId);
    return sourceIn(now, roomId).some((fact, index) => fact && former[index] && fact !== former[index]);
  };
  return now.streams.map(({ roomId }) => roomId).filter(isOther);
}

/**
 * Only the stage takes new pictures: hosts would pin another room by what it showed before. Returns the function that
 * ends this.
 */
export function dropFormerThumbnails(): () => void {
  let states = sharedStore.get(roomPlaybackStatesAtom);
  let list = sharedStore.get(streamListAtom);
  const ending = new AbortController();
  // It can be another window, which the list doesn't tell from the former one.
  onRoomEvent("resubscribe-janus", ending.signal, ({ roomId }) => removeRoomThumbnail(roomId));
  return combineEnds(
    () => ending.abort(),
    sharedStore.sub(roomPlaybackStatesAtom, () => {
      const before = states;
      states = sharedStore.get(roomPlaybackStatesAtom);
      roomsWithNewFile(before, states).forEach(removeRoomThumbnail);
    }),
    sharedStore.sub(streamListAtom, () => {
      const before = list;
      list = sharedStore.get(streamListAtom);
      roomsWithNewSource(before, list).forEach(removeRoomThumbnail);
    }),
  );
}

export function useThumbnailInvalidation(): void {
  useEffect(dropFormerThumbnails, []);
}
