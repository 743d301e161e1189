import { type EndOptions, endCauseProps, endLivePublishes } from "../../analytics/mediaAnalytics";
import type { PublisherSeatLock } from "../../api/meetingApi";
import { meetingApi } from "../../api/meetingApi";
import { combineEnds } from "../../lib/combineEnds";
import { browserStorage, tabStorage } from "../../platform/browserStorage";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { setTitlePart } from "../../platform/pageTitle";
import { hostCapabilities } from "../../platform/platform";
import { endFilmAt } from "../../playback/publisher/presentedFilm";
import type { ServiceEvents } from "../../realtime/events/eventTables";
import { playbackEvents } from "../../realtime/events/playback";
import { seatEvents } from "../../realtime/events/seat";
import { type StreamEntry, streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { sendPublisherHeartbeats } from "../../realtime/publisherHeartbeat";
import { connectedSocket, onEachConnection, serviceHeardAt } from "../../realtime/socket";
import { heldRoomAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { followAtom, sharedStore } from "../../stores/sharedStore";
import { providePresentationEnd } from "../../stores/signOutCleaners";
import { StreamMode } from "../../stores/vocabulary";
import { forgetRoom } from "../store/presentationSetters";
import { clearPublisherStopPending, markPublisherStopPending } from "../store/publisherRecords";
import { lastPresentedAtAtom } from "../store/recentPresenter";
import { isStoppedByHandAtom } from "../store/streamingState";
import { watchAudience } from "./audience";
import { createHeldSeat, type SeatEnd } from "./heldSeat";
import { keepPresenterScreenOn } from "./keepPresenterScreenOn";
import { lockPublisherSeat } from "./lockPublisherSeat";
import { isRoomOwnedByOtherLocalPublisher } from "./ownRooms";
import { announceScreenshareClaim, onForeignClaim } from "./seatClaims";
import { type ListedPresentation, listedSourceOf, type StoredSeat } from "./seatRecord";
import { showSeatEnd } from "./showSeatEnd";

const SEAT_KEY = "publisher-seat";
/** For whoever joins a meeting client's meeting again: the client opens a new tab for that. */
const REJOIN_KEY = "publisher-seat-in-client";

/** The desktop app finds a presentation left behind at its next launch; in a browser it ends with the tab. */
const seatStorage = () => (getDesktopBridge() ? browserStorage : tabStorage);

function readStoredSeat(): StoredSeat | null {
  try {
    const seat = JSON.parse(seatStorage().read(SEAT_KEY) ?? browserStorage.read(REJOIN_KEY) ?? "null");
    return typeof seat?.roomId === "string" && Array.isArray(seat.connections) ? seat : null;
  } catch {
    return null;
  }
}

function storeSeat(seat: StoredSeat | null): void {
  const { isMeetingClient } = hostCapabilities();
  // The next meeting may be opened in the same tab.
  const path = getDesktopBridge() ? undefined : window.location.pathname;
  const text = seat && JSON.stringify({ ...seat, path });
  seatStorage().write(SEAT_KEY, text);
  if (isMeetingClient) browserStorage.write(REJOIN_KEY, text);
  if (seat?.isStopped) markPublisherStopPending(seat.roomId);
  else clearPublisherStopPending();
}

/** Whether a presentation that was left behind may go on here: the next meeting may be another customer's. */
export function isSeatOfThisMeeting(): boolean {
  const path = readStoredSeat()?.path;
  return path === undefined || path === window.location.pathname;
}

/** Ends what is sent. A page that has not loaded `streaming` sends nothing. */
let stopSending = (_end: SeatEnd): void => {};

export function onSeatEnd(stop: typeof stopSending): void {
  stopSending = stop;
}

/** Returns whether it has ended what is sent. */
type RefusalHandler = (end: SeatEnd) => boolean;
let endRefused: RefusalHandler | null = null;

/** The page ends by itself what the service refuses for good. Returns the function that leaves it to `onSeatEnd` again. */
export function onSeatRefused(end: RefusalHandler): () => void {
  endRefused = end;
  return () => {
    if (endRefused === end) endRefused = null;
  };
}

const END_REASONS: Record<SeatEnd["how"], EndOptions["endReason"]> = {
  superseded: "superseded",
  claimed: "superseded",
  released: "seat-released",
  refused: "seat-released",
};

/** The one seat of this page. */
export const ownSeat = createHeldSeat<PublisherSeatLock, ServiceEvents["publisher-ready"]>({
  connection: () => connectedSocket()?.id,
  lock: lockPublisherSeat,
  release: ({ roomId, connection, isUnloading }) =>
    meetingApi.releasePublisherSeat(isUnloading, connection, roomId),
  keepBeating(onSent): () => void {
    const seat = ownSeat.record() ?? { roomId: "" };
    return combineEnds(
      // A start can still ask something once it has its seat.
      followAtom(heldRoomAtom, (room) => setTitlePart("presentation", room ? "On air" : "")),
      () => setTitlePart("presentation", ""),
      sendPublisherHeartbeats(seat.roomId, onSent),
      keepPresenterScreenOn(),
      watchAudience(seat, {
        come: () => ownSeat.note({ isAttended: true }),
        gone: () => ownSeat.giveUp("audience_gone"),
      }),
    );
  },
  heardAt: serviceHeardAt,
  announce: (announcement) => connectedSocket()?.emit("publisher-ready", announcement),
  askForList: () => connectedSocket()?.emit("request-streams-sync", {}),
  claim: announceScreenshareClaim,
  storage: { read: readStoredSeat, write: storeSeat },

  onGone({ roomId, lapsedAt }, end) {
    // Without a cause, the presenter has stopped it from another window. Set before the room is forgotten: whatever
    // follows that reads it, and would keep the film for a restart.
    if (end?.how === "released" && !end.reason) sharedStore.set(isStoppedByHandAtom, true);
    if (lapsedAt) endFilmAt(lapsedAt);
    sharedStore.set(lastPresentedAtAtom, lapsedAt ?? (serviceHeardAt() || Date.now()));
    forgetRoom(roomId);
  },
  onEnd(end) {
    const { record, how, reason } = end;
    console.warn(`[seat] ended: ${how}${reason ? ` (${reason})` : ""}`);
    const endReason = END_REASONS[how];
    const extra = how === "released" ? endCauseProps({ cause: reason }) : undefined;
    endLivePublishes({ roomId: record.roomId, endReason, extra });
    showSeatEnd(end);
    if (end.isExplanation) return;
    // What everybody has left is no refusal: the next start can be for others.
    const isHandled = how === "refused" && reason !== "audience_gone" && endRefused?.(end);
    if (!isHandled) stopSending(end);
  },
});

/** The account's own entry of a list. */
export const listedPresentation = (entry: StreamEntry): ListedPresentation => ({
  roomId: entry.roomId,
  streamType: entry.streamType,
  assetId: entry.damMetadata?.assetId ?? entry.mirisMetadata?.assetId,
});

const isOwn = ({ userId }: StreamEntry) => userId === sharedStore.get(currentUserIdAtom);

hear(seatEvents, {
  "publisher-ready-failed": (refusal) => {
    const { roomId } = refusal;
    if (roomId && isRoomOwnedByOtherLocalPublisher(roomId, ownSeat.record()?.roomId)) return;
    ownSeat.handlePublisherReadyFailed(refusal);
  },
});
hear(streamEvents, {
  "stream-started": (entry) => {
    if (isOwn(entry)) ownSeat.takeEntry(listedPresentation(entry));
  },
  "streams-sync": ({ type, streams }) => {
    if (type !== "full" || !sharedStore.get(currentUserIdAtom)) return;
    const own = streams.find(isOwn);
    if (own) ownSeat.takeEntry(listedPresentation(own));
    else ownSeat.takeAbsence();
  },
  "stream-superseded": ({ oldRoomId, reason }) => {
    // Any other reason can mean the presentation before this one, in the same room.
    const cause = reason === "meeting-disconnected" ? reason : undefined;
    ownSeat.takeEnd(oldRoomId, "superseded", cause);
  },
  "stream-stopped": ({ roomId, reason, cause }) => {
    if (reason === "seat-released") ownSeat.takeEnd(roomId, "released", cause);
    else if (!reason) ownSeat.takeHiding(roomId);
  },
});
hear(playbackEvents, {
  // Another page of the presenter, such as their phone, can switch the file too.
  "dam-source-changed": ({ roomId, assetId, damStats }) => {
    if (ownSeat.record()?.roomId !== roomId) return;
    ownSeat.accept({ streamType: StreamMode.DAM, assetId: damStats?.assetId ?? assetId });
  },
});
onEachConnection(ownSeat.takeConnection);
// The desktop app announces its own streams, which the page only passes on, and drops while it has no connection.
getDesktopBridge()?.onWebSocketSend?.(({ event, data }) => {
  if (event === "publisher-ready") ownSeat.announce(data, true);
});
onForeignClaim(ownSeat.takeClaim);

let shown = sharedStore.get(heldRoomAtom);
sharedStore.sub(heldRoomAtom, () => {
  const before = shown;
  shown = sharedStore.get(heldRoomAtom);
  if (!shown?.source || shown.roomId !== ownSeat.record()?.roomId) return;
  const { source, former, pipeline } = shown;
  if (source === before?.source && former === before.former) return;
  ownSeat.show(listedSourceOf(pipeline, source), former && listedSourceOf(pipeline, former));
});

providePresentationEnd(async () => {
  const roomId = ownSeat.record()?.roomId ?? null;
  const { isFreed } = await ownSeat.release();
  return isFreed ? roomId : null;
});

/**
 * A stored file goes on after a reload. Everything else ends with its page. This comes before all other farewells: a busy
 * browser doesn't wait for the last of them.
 */
globalThis.addEventListener?.(
  "pagehide",
  ({ persisted }: PageTransitionEvent) => {
    if (!persisted && ownSeat.record()?.pipeline !== "buffered") void ownSeat.release({ isUnloading: true });
  },
  { capture: true },
);
