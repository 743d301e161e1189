import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { meetingApi } from "../../api/meetingApi";
import { errorMessage } from "../../lib/errorMessage";
import { tabStorage } from "../../platform/browserStorage";
import type { StreamEntry } from "../../realtime/events/streams";
import { isOwnRoom, publisherRoomIdAtom } from "../../stores/activityState";
import { meetingRoleAtom } from "../../stores/meetingRoomState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { STREAM_KINDS } from "../../stores/streamKinds";
import { pendingStopRecord } from "../../streaming/store/publisherRecords";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { viewerTotalAtom } from "../participants/participantsState";
import { isDesktopApp } from "./streamsState";

export const isViewerHere = () => sharedStore.get(meetingRoleAtom) === "viewer";

const LEFT_ROOM_KEY = "publisher-left-room";

/**
 * Stores the room that this page presents in when the page goes, for the one that follows after a reload. A duplicated
 * tab starts with a copy of the storage too, but then the presentation goes on. Returns the function that ends it.
 */
export function rememberRoomOnLeaving(): () => void {
  const remember = () => {
    const roomId = sharedStore.get(publisherRoomIdAtom);
    // A page that goes before its first list leaves the record to the next one.
    if (roomId) tabStorage.write(LEFT_ROOM_KEY, roomId);
  };
  window.addEventListener("pagehide", remember);
  return () => window.removeEventListener("pagehide", remember);
}

const isOfApp = (entry: StreamEntry) => STREAM_KINDS[entry.streamType].namesDesktopApp && isDesktopApp(entry);

/**
 * A reload ends what a tab published live, but the service does not know yet. Returns true for such a stream,
 * and gives its seat back.
 */
export function dropStreamLostByReload(entry: StreamEntry | undefined): boolean {
  const leftRoom = tabStorage.read(LEFT_ROOM_KEY);
  tabStorage.write(LEFT_ROOM_KEY, null);
  // The app can have got the room in which this tab presented last.
  if (!entry || isOfApp(entry)) return false;
  const { roomId, streamType } = entry;
  const isIdle = !sharedStore.get(selectedSourceAtom) && !sharedStore.get(publisherRoomIdAtom);
  if (!isIdle || !STREAM_KINDS[streamType].isLostByReload || leftRoom !== roomId) return false;
  console.warn(`[useStreams] ${streamType} stream detected after reload — tearing down stale stream`, roomId);
  streamingStoreActions.setPublisherRoomId(null);
  meetingApi.releasePublisherSeat(false, undefined, roomId).catch((error: unknown) => {
    console.warn(
      "[useStreams] releasePublisherSeat failed during WebRTC reload tear-down:",
      errorMessage(error),
    );
  });
  return true;
}

/**
 * A stop during an outage leaves the stream to its viewers, and the next list still has it. Returns true for such a
 * stream, and gives its seat back again.
 */
export function dropStoppedStream(own: StreamEntry | undefined): boolean {
  const roomId = pendingStopRecord.read();
  if (!roomId) return false;
  if (own?.roomId !== roomId || isOfApp(own)) {
    // The service knows. A later presentation, perhaps on another device, may get the same room.
    pendingStopRecord.write(null);
    return false;
  }
  forgetOwnRoom(roomId);
  void import("../../streaming/streaming")
    .then(({ streaming }) => streaming.giveBackSeat(roomId, { isLeftOver: true }))
    .catch((error: unknown) => console.warn("[useStreams] A stopped stream goes on:", errorMessage(error)));
  return true;
}

export function trackOwnStart({ roomId, streamType, sourceApp }: StreamEntry): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomPublisherStreamStarted, {
    publisherRoomId: roomId,
    streamType,
    ...(sourceApp && { sourceApp }),
    viewerCount: sharedStore.get(viewerTotalAtom),
  });
}

/** The service has ended the participant's own presentation: nothing of it is left to come back to. */
export function forgetOwnRoom(roomId: string): void {
  if (isOwnRoom(roomId)) streamingStoreActions.setPublisherRoomId(null);
}
