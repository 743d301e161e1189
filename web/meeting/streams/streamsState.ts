import { type PublisherMediaByRoom, publisherMediaInfoAtom } from "../../media/info/publisherMediaByRoom";
import { clearRoomPlayback } from "../../playback/sync/playbackState";
import { isDesktopApp } from "../../realtime/events/streams";
import { currentUserIdAtom } from "../../stores/identityState";
import {
  activeRoomIdAtom,
  EMPTY_STAGE,
  isStageUnreachableAtom,
  ownBufferedScreenshareDrmAtom,
  ownBufferedScreenshareRoomIdAtom,
  ownPresentationAtom,
  roomThumbnailsAtom,
  stageRoomAtom,
  watchBlockAtom,
} from "../../stores/meetingRoomState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { tellRoomEvent } from "./roomEvents";
import { type ListCause, nextStage, type StageEvent } from "./stageRoom";
import { entryOfRoom, entryOfUser, NO_STREAMS, omitKeys, type StreamList } from "./streamList";

const streamListCell = atom<StreamList>(NO_STREAMS);

/** Written by this folder only; what follows from the list changes together with it. */
export const streamListAtom = atom((get) => get(streamListCell));
export const streamsAtom = atom((get) => get(streamListCell).streams);
export const activeStreamAtom = atom((get) => entryOfRoom(get(streamListCell), get(activeRoomIdAtom)));

/** Tell of this page only: what its participant wants to see, and what it can play. */
const OWN_EVENTS: readonly StageEvent["type"][] = ["wanted", "wishDropped", "givenUp", "reachable"];
/** The stage of everybody who has chosen nothing. */
const commonStageAtom = atom(EMPTY_STAGE);
/** Whose presentation that is, whatever this page shows. Undefined between two videos. */
export const commonPresentationAtom = atom((get) => {
  const { shown } = get(commonStageAtom);
  return shown && entryOfUser(get(streamListCell), shown.presenterId);
});

const stageEventAtom = atom(null, (get, set, event: StageEvent) => {
  const now = performance.now();
  set(stageRoomAtom, nextStage(get(stageRoomAtom), event, now));
  if (!OWN_EVENTS.includes(event.type)) set(commonStageAtom, nextStage(get(commonStageAtom), event, now));
});

interface ListChange {
  change: (list: StreamList) => StreamList;
  cause: ListCause;
  changeMedia?: (media: PublisherMediaByRoom) => PublisherMediaByRoom;
}

/** Subscribers are told once, after all of it. Returns the rooms whose presentation has ended. */
const listChangeAtom = atom(null, (get, set, { change, cause, changeMedia }: ListChange): string[] => {
  const before = get(streamListCell);
  const list = change(before);
  const isChanged = list.streams !== before.streams || list.isLoading !== before.isLoading;
  if (list !== before) set(streamListCell, list);
  const listed = list.streams.map(({ roomId, userId }) => ({ roomId, presenterId: userId }));
  if (isChanged || cause.type !== "changed") set(stageEventAtom, { ...cause, list: listed });
  const ended = before.streams
    .filter(({ roomId, userId }) => entryOfRoom(list, roomId)?.userId !== userId)
    .map(({ roomId }) => roomId);
  if (cause.type === "ended") ended.push(cause.roomId);
  const newlyMarked = list.streams.filter(
    (one) => one.forensicWatermarkEnabled && !entryOfRoom(before, one.roomId)?.forensicWatermarkEnabled,
  );
  const outdated = [...ended, ...newlyMarked.map(({ roomId }) => roomId)];
  // A thumbnail of the presentation before would by now lack its text watermark, or be from before the marks.
  if (outdated.length > 0) set(roomThumbnailsAtom, (held) => omitKeys(held, outdated));
  if (ended.length > 0) {
    // The next presentation may get the same room, and may be allowed where this one was refused.
    set(publisherMediaInfoAtom, (held) => omitKeys(held, ended));
    set(watchBlockAtom, (held) => (held && ended.includes(held.roomId) ? null : held));
  }
  if (changeMedia) set(publisherMediaInfoAtom, changeMedia);
  if (!isChanged) return ended;

  const ownId = get(currentUserIdAtom);
  const own = ownId ? entryOfUser(list, ownId) : undefined;
  const screen = own?.streamType === StreamMode.BufferedScreenshare && !isDesktopApp(own) ? own : undefined;
  const presented = own && {
    roomId: own.roomId,
    assetId: own.damMetadata?.assetId,
    isDrm: own.drmEnabled === true,
    isForensic: own.forensicWatermarkEnabled === true,
  };
  set(ownPresentationAtom, presented ?? (list.isLoading ? undefined : null));
  set(ownBufferedScreenshareRoomIdAtom, screen?.roomId ?? null);
  set(ownBufferedScreenshareDrmAtom, screen?.drmEnabled === true);
  return ended;
});

export function changeStreamList(
  change: ListChange["change"],
  cause: ListChange["cause"] = { type: "changed" },
  changeMedia?: ListChange["changeMedia"],
): void {
  const ended = sharedStore.set(listChangeAtom, { change, cause, changeMedia });
  const { streams } = sharedStore.get(streamListCell);
  for (const room of ended) {
    // What was refused, or failed, was the presentation before.
    if (streams.some(({ roomId }) => roomId === room))
      tellRoomEvent("janus-room-liveness", { closedRoomId: room });
    // The next presentation in the room would have the seek bar of a file. A list that comes after an outage can name
    // it already, and with it came its playback state.
    else clearRoomPlayback(room);
  }
}

/**
 * Calls back when the presentation on the stage no longer counts as unreachable, because the viewer has picked it once
 * more or it has started anew: it is to be tried at once. Returns the unsubscribe function.
 */
export const onStageReachable = (tryAgain: () => void): (() => void) =>
  sharedStore.sub(isStageUnreachableAtom, () => {
    if (!sharedStore.get(isStageUnreachableAtom)) tryAgain();
  });

/** For all that concerns the stage and not the list. */
export const tellStage = (event: Exclude<StageEvent, ListCause>): void =>
  sharedStore.set(stageEventAtom, event);
