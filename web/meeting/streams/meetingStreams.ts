import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { isSameStorageKey } from "../../lib/fileNames";
import {
  isMediaInfoKnown,
  mergePublisherMediaInfo,
  publisherMediaInfoAtom,
} from "../../media/info/publisherMediaByRoom";
import type { PublisherMediaInfo } from "../../media/info/publisherMediaInfo";
import { needsOwnHdrConversion } from "../../platform/hdrConversion";
import { streamViewerCountsAtom } from "../../playback/sync/streamViewerCounts";
import type { DamMetadata } from "../../realtime/events/files";
import type { StreamEntry } from "../../realtime/events/streams";
import { createRecentNotices } from "../../realtime/recentNotices";
import { heldRoomAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import {
  activeRoomIdAtom,
  endedScreenshareRoomIdAtom,
  isNextVideoAwaitedAtom,
  ownPresentingRoomIdAtom,
  stageRoomAtom,
} from "../../stores/meetingRoomState";
import { NOTICE_LAG_MS } from "../../stores/serviceDelays";
import { followAtom, sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { leaveJoinedRoom } from "../../streaming/seat/heldRoom";
import { listedPresentation, ownSeat } from "../../streaming/seat/ownSeat";
import { dismissLapse } from "../../streaming/store/streamNotices";
import { toast } from "../../ui/toast";
import {
  type ParticipantRecord,
  participantsStore,
  viewerTotalAtom,
} from "../participants/participantsState";
import { createOwnFileLink } from "./relinkOwnFile";
import { NEXT_VIDEO_MS, tellRoomEvent } from "./roomEvents";
import { isGoingOn } from "./stageRoom";
import {
  entryOfRoom,
  entryOfUser,
  isUnauthorized,
  NO_STREAMS,
  omitKeys,
  withEntryChange,
  withFullList,
  withoutRoom,
  withSourceType,
  withStaleRoom,
  withStarted,
  withStopped,
} from "./streamList";
import { changeStreamList, streamListAtom, tellStage } from "./streamsState";
import { createStreamToasts } from "./streamToasts";

const SYNC_DELAY_MS = 500;
/** The node that didn't know a room may know it again by then. */
const NOT_FOUND_DELAY_MS = 4_000;
const RETURN_DELAY_MS = 30_000;
const LISTED_FOR_MS = 30_000;

/** A presenting user, as the list of participants has them. */
interface PublisherRecord extends ParticipantRecord {
  type: "publisher";
  /** In milliseconds of `Date.now()`. Nothing reads it: the record goes with its presentation. */
  expiresAt: number;
}

interface MeetingStreamsDeps {
  /** Unless another meeting may see it. */
  endOwnPresentation: () => void;
  /** Asks the service for the full list; dropped while there is no connection. */
  requestList: () => void;
}

/** HDR metadata is dropped in other browsers, so that the page does not tone-map a second time. */
const withReadableHdr = (entry: StreamEntry): StreamEntry =>
  needsOwnHdrConversion() ? entry : { ...entry, colorTransfer: undefined, hdrPeakNits: undefined };

/** A presentation that has ended on this page can be listed for a moment, and after an outage. */
const hasEndedHere = (entry: StreamEntry) => ownSeat.isStopped(listedPresentation(entry));

function trackOwnStart({ roomId, streamType, sourceApp }: StreamEntry): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomPublisherStreamStarted, {
    publisherRoomId: roomId,
    streamType,
    ...(sourceApp && { sourceApp }),
    viewerCount: sharedStore.get(viewerTotalAtom),
  });
}

const mediaInfoOf = ({ mediaInfo }: StreamEntry) => mediaInfo as PublisherMediaInfo | null | undefined;

const publisherRecord = (entry: StreamEntry): PublisherRecord => ({
  id: entry.userId,
  name: entry.userName,
  email: entry.userEmail ?? null,
  type: "publisher",
  servers: entry.servers,
  region: entry.servers?.[0]?.region ?? "unknown",
  expiresAt: Date.now() + LISTED_FOR_MS,
  permissionRole: entry.permissionRole,
  streamType: entry.streamType,
});

/** Keeps the page's stream list, and its dependants, in sync with the service. */
export function openMeetingStreams(deps: MeetingStreamsDeps) {
  const { requestList, endOwnPresentation } = deps;
  const toasts = createStreamToasts();
  const ownFile = createOwnFileLink();
  const recent = createRecentNotices();
  /** By delay: a request that is due soon doesn't replace a later one, as its list may be outdated too. */
  const requests = new Map<number, ReturnType<typeof setTimeout>>();
  let poll: ReturnType<typeof setInterval> | undefined;

  const ownId = () => sharedStore.get(currentUserIdAtom);
  const isOwn = ({ userId }: StreamEntry) => userId === ownId();
  const list = () => sharedStore.get(streamListAtom);

  const removePresenterOf = (roomId: string) => {
    const entry = entryOfRoom(list(), roomId);
    if (entry) participantsStore.removePublisher(entry.userId);
  };

  const requestListSoon = (delayMs = SYNC_DELAY_MS, request = requestList) => {
    clearTimeout(requests.get(delayMs));
    requests.set(delayMs, setTimeout(request, delayMs));
  };

  /**
   * Viewers stay with a presentation that they wanted, or that is the only one. Each list starts the attempts to reach it
   * anew.
   */
  const pollWhileUnreachable = () => {
    const { dead, shown } = sharedStore.get(stageRoomAtom);
    const isAwaited = shown !== null && dead.includes(shown.presenterId);
    if (isAwaited) poll ??= setInterval(requestList, RETURN_DELAY_MS);
    else {
      clearInterval(poll);
      poll = undefined;
    }
  };
  const stopPolling = sharedStore.sub(stageRoomAtom, pollWhileUnreachable);

  const stopFollowingOwn = followAtom(ownPresentingRoomIdAtom, (roomId) => {
    // Another page of the participant presents again: nobody needs to be asked for that any more.
    if (roomId && !ownSeat.isOwnRoom(roomId)) dismissLapse();
  });

  /** Viewers keep the last frame until the presenter's next video: told before the list changes, and with it the stage. */
  const keepLastFrame = (roomId: string, presenterId: string, isInDoubt?: boolean) => {
    if (roomId !== sharedStore.get(activeRoomIdAtom)) return;
    tellRoomEvent("presentation-over", { presenterId, goesOn: true, isInDoubt });
  };

  /** Nothing to announce: the presenter only shows something else. */
  const isMovingOn = (userId: string) => isGoingOn(sharedStore.get(stageRoomAtom), userId, performance.now());

  /** The stage waits, too. If the next video hasn't come by then, a list decides. */
  const awaitNextVideo = (roomId: string, presenterId: string, isInDoubt?: boolean) => {
    tellStage({ type: "goesOn", presenterId });
    keepLastFrame(roomId, presenterId, isInDoubt);
    requestListSoon(NEXT_VIDEO_MS, () => {
      if (sharedStore.get(isNextVideoAwaitedAtom)) requestList();
    });
  };

  const noteStopped = (presenterId: string) => {
    tellStage({ type: "stopped", presenterId });
    tellRoomEvent("presentation-over", { presenterId, goesOn: false });
  };

  const endRoom = (roomId: string) => {
    recent.noteEnd(roomId);
    sharedStore.set(streamViewerCountsAtom, (counts) => omitKeys(counts, [roomId]));
    changeStreamList((held) => withStopped(held, roomId), { type: "ended", roomId });
    tellRoomEvent("janus-room-liveness", { closedRoomId: roomId });
  };

  const warnOfUnauthorized = ({ userId, permissionRole }: StreamEntry) =>
    console.warn("[useStreams] Skipping unauthorized streamer:", userId, "role:", permissionRole);

  /** The participant's own presentation, which this meeting doesn't allow. */
  const isRefused = (entry: StreamEntry) => isOwn(entry) && isUnauthorized(entry);

  /** Returns whether it is the first that holds over this connection. */
  const takeFullList = (given: readonly StreamEntry[]): boolean => {
    const listed = given.map(withReadableHdr);
    const corrected = recent.correct(listed);
    if (corrected !== listed) requestListSoon(NOTICE_LAG_MS);
    const wasCurrent = sharedStore.get(stageRoomAtom).isCurrent;
    if (corrected.some(isRefused)) {
      console.warn("[useStreams] Filtering out viewer stream from sync");
      endOwnPresentation();
    }
    const entries = corrected.filter((one) => !isRefused(one) && !(isOwn(one) && hasEndedHere(one)));

    const infos = entries.filter((entry) => isMediaInfoKnown(mediaInfoOf(entry)));
    const byRoom = Object.fromEntries(
      infos.map((entry) => [entry.roomId, { userId: entry.userId, info: mediaInfoOf(entry) ?? {} }]),
    );
    const inDoubt = list().streams.filter((entry) => !isOwn(entry) && recent.isInDoubt(entry.roomId));
    changeStreamList(
      (held) => withFullList(held, entries),
      { type: "listed" },
      () => byRoom,
    );
    for (const { roomId, userId, userName } of inDoubt) {
      if (entryOfUser(list(), userId)) continue;
      recent.forget(roomId);
      if (!isMovingOn(userId)) toasts.showStreamStoppedToast(roomId, userId, userName);
    }
    // It is newer than the end of a share that ended here: the room that it lists is the next one's.
    sharedStore.set(endedScreenshareRoomIdAtom, null);
    for (const { roomId } of entries) tellRoomEvent("janus-room-liveness", { openedRoomId: roomId });
    ownFile.follow(entries.find(isOwn));
    for (const entry of entries.filter(isUnauthorized)) warnOfUnauthorized(entry);
    participantsStore.reconcilePublishers(
      entries.filter((entry) => !isUnauthorized(entry)).map(publisherRecord),
    );
    return !wasCurrent;
  };

  const takeStarted = (given: StreamEntry) => {
    const entry = withReadableHdr(given);
    const { roomId, userId } = entry;
    if (list().staleRooms.includes(roomId)) {
      console.warn("[useStreams] Ignoring stream-started for stale room:", roomId);
      // The presenter may have returned to the same room, which only a fresh list reveals. The end that was told before
      // must not take them off that list.
      recent.noteStart(entry);
      requestListSoon();
      return;
    }
    if (isRefused(entry)) {
      console.warn("[useStreams] Viewer attempted to stream. Disconnecting stream...");
      endOwnPresentation();
      toast.error(
        "Not Allowed",
        "You do not have permission to present. Please contact an admin to grant you presenting permission.",
      );
      return;
    }

    // The end that was told meanwhile was that of the stream before this one: its media and its PIN are gone.
    if (recent.isInDoubt(roomId)) {
      keepLastFrame(roomId, userId);
      endRoom(roomId);
    }
    const former = entryOfUser(list(), userId);
    const left = former && former.roomId !== roomId ? former.roomId : undefined;
    if (recent.latest(roomId) === "end") {
      // A notice that was sent twice, or another start in the same room.
      requestListSoon(NOTICE_LAG_MS);
      if (left) return;
    }
    recent.noteStart(entry);
    if (left) {
      keepLastFrame(left, userId);
      recent.noteEnd(left);
    }
    if (isOwn(entry) && (!former || left)) trackOwnStart(entry);
    if (former?.streamType === StreamMode.WebRTC && entry.streamType === StreamMode.DAM) {
      tellRoomEvent("force-disconnect-janus", { roomId: former.roomId });
    }
    changeStreamList(
      (held) => withStarted(held, entry),
      { type: "started", presenterId: userId },
      (media) => mergePublisherMediaInfo(media, roomId, mediaInfoOf(entry), userId),
    );
    // Also for a room that was open: a viewer who could not reach it should retry.
    tellRoomEvent("janus-room-liveness", { openedRoomId: roomId, ...(left && { closedRoomId: left }) });
    if (isUnauthorized(entry)) {
      warnOfUnauthorized(entry);
      return;
    }
    participantsStore.addPublisher(publisherRecord(entry));
    if (!isOwn(entry)) toasts.showStreamStartedToast(roomId, userId, entry.userName);
  };

  const takeStopped = (stoppedRoomId: string, publisherId?: string, cause?: string, reason?: string) => {
    /** The presenter shows something else in its place. */
    const goesOn = reason === "superseded" && !cause;
    if (recent.latest(stoppedRoomId) === "start" && !cause) {
      const presenterId = entryOfRoom(list(), stoppedRoomId)?.userId;
      if (goesOn && presenterId) awaitNextVideo(stoppedRoomId, presenterId, true);
      else if (presenterId) noteStopped(presenterId);
      // It can mean the room's stream before this one. The first list may be as old as the notice.
      recent.doubtStart(stoppedRoomId);
      requestListSoon();
      requestListSoon(NOTICE_LAG_MS);
      return;
    }
    const before = list();
    const holder = entryOfRoom(before, stoppedRoomId);
    const userId = publisherId ?? holder?.userId ?? before.owners[stoppedRoomId];
    // By now the room can be another presenter's, and this one can have gone on elsewhere.
    const isOthers = holder !== undefined && holder.userId !== userId;
    const entry = isOthers ? undefined : holder;
    const isListedElsewhere = !entry && entryOfUser(before, userId) !== undefined;
    if (entry && goesOn) awaitNextVideo(stoppedRoomId, entry.userId);
    else if (userId && !goesOn) noteStopped(userId);
    if (isListedElsewhere) requestListSoon();
    if (!isOthers) endRoom(stoppedRoomId);
    if (userId && !isListedElsewhere) participantsStore.removePublisher(userId);

    if (userId !== ownId()) {
      if (entry && !goesOn) {
        toasts.showStreamStoppedToast(entry.roomId, entry.userId, entry.userName, reason === "seat-lost");
      }
      return;
    }
    if (entry?.streamType === StreamMode.DAM) ownFile.forget();
    leaveJoinedRoom(stoppedRoomId, reason === "seat-lost");
  };

  return {
    noteChannelLost: () => tellStage({ type: "channelLost" }),

    takeFullList,
    takeStarted,
    takeStopped,
    /** The room shows another source. */
    takeSwitch(roomId: string, sourceType: string | undefined) {
      if (sourceType) changeStreamList((held) => withSourceType(held, roomId, sourceType));
      keepLastFrame(roomId, list().owners[roomId] ?? "");
      tellRoomEvent("resubscribe-janus", { roomId });
    },

    takeInfo(info: Pick<StreamEntry, "roomId" | "colorTransfer" | "hdrPeakNits" | "mediaInfo">) {
      const { roomId, colorTransfer, hdrPeakNits } = info;
      if ("mediaInfo" in info) {
        sharedStore.set(publisherMediaInfoAtom, (map) =>
          mergePublisherMediaInfo(
            map,
            roomId,
            info.mediaInfo as PublisherMediaInfo | null,
            list().owners[roomId],
          ),
        );
      }
      const hdr = needsOwnHdrConversion() ? { colorTransfer, hdrPeakNits } : {};
      changeStreamList((held) => withEntryChange(held, roomId, hdr));
    },

    /** The room shows another film. */
    takeFilm(roomId: string, damMetadata: DamMetadata) {
      changeStreamList((held) => withEntryChange(held, roomId, { damMetadata }));
      const shown = sharedStore.get(heldRoomAtom);
      if (shown?.roomId !== roomId || shown.former) return;
      const shownId = shown.source?.damFile?.assetId;
      const isShown = isSameStorageKey(shownId, damMetadata.assetId);
      // Chosen on another page of the participant. This one's panels, and notes to a review tool, follow the list.
      if (!isShown) requestListSoon();
    },

    takeSharedOrientation(roomId: string, sharedOrientationControl: boolean) {
      changeStreamList((held) => {
        const scene = held.streams.find((entry) => entry.roomId === roomId)?.mirisMetadata;
        if (!scene || scene.sharedOrientationControl === sharedOrientationControl) return held;
        return withEntryChange(held, roomId, { mirisMetadata: { ...scene, sharedOrientationControl } });
      });
    },

    /** The service doesn't know the room any more: events about it are ignored until a new list has come. */
    removeGoneRoom(roomId: string) {
      recent.forget(roomId);
      removePresenterOf(roomId);
      changeStreamList((held) => withStaleRoom(held, roomId), { type: "notFound", roomId });
      requestListSoon(NOT_FOUND_DELAY_MS);
    },

    removeStream(roomId: string, { skipSync = false } = {}) {
      console.info("[useStreams] Removing stale stream:", roomId);
      recent.forget(roomId);
      removePresenterOf(roomId);
      changeStreamList((held) => withoutRoom(held, roomId), { type: "removed" });
      if (!skipSync) {
        requestList();
        return;
      }
      // If the service still lists it by then, viewers need not reload the page to see it.
      requestListSoon(RETURN_DELAY_MS);
    },

    close() {
      stopPolling();
      stopFollowingOwn();
      clearInterval(poll);
      for (const request of requests.values()) clearTimeout(request);
      changeStreamList(() => NO_STREAMS, { type: "meetingLeft" });
    },
  };
}

export type MeetingStreams = ReturnType<typeof openMeetingStreams>;
