import { useEffect, useRef } from "react";
import { seatEvents } from "../../realtime/events/seat";
import { onEvents } from "../../realtime/onEvents";
import { useWebSocket } from "../../realtime/socket";
import { publisherRoomIdAtom, screenshareRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import {
  consumeSelfSeatReleaseGrace,
  isModeSwitchInProgress,
  isUserStopInProgress,
  noteSeatLost,
} from "../store/streamingGuards";
import { CONNECTION_LAPSED_TEXT, STREAM_LOST_TITLE } from "../store/streamNotices";

export interface PublisherReadyFailure {
  roomId?: string | null;
  reason: string;
}

export interface PublisherReadyFailedOptions {
  /** Ends the publish. */
  onCancel: () => Promise<unknown>;
  getOwnRoomId: () => string | null | undefined;
}

const TITLE = "Couldn’t start presenting";
const MESSAGES: Readonly<Record<string, { title: string; body: string } | undefined>> = {
  seat_lost: {
    title: STREAM_LOST_TITLE,
    body: CONNECTION_LAPSED_TEXT,
  },
  no_video_room: {
    title: TITLE,
    body: "No active stream session was found on the server. Try Start Presenting again.",
  },
};
const UNKNOWN = { title: TITLE, body: "Something went wrong. Try Start Presenting again." };

type RoomIdGetter = PublisherReadyFailedOptions["getOwnRoomId"];

const ownRoomIdGetters = new Set<RoomIdGetter>([
  () => sharedStore.get(publisherRoomIdAtom),
  () => sharedStore.get(screenshareRoomIdAtom),
]);

/**
 * Adds a publisher whose room is not in the stores. Returns the function that removes it.
 *
 * @public
 */
export function registerOwnRoomIdGetter(getRoomId: RoomIdGetter): () => void {
  ownRoomIdGetters.add(getRoomId);
  return () => void ownRoomIdGetters.delete(getRoomId);
}

/** @public */
export const isRoomOwnedByOtherLocalPublisher = (roomId: string, ownRoomId: string | null | undefined) =>
  roomId !== ownRoomId && [...ownRoomIdGetters].some((getRoomId) => getRoomId() === roomId);

/** Several listeners of a page receive the same refusal. */
const handled = new WeakSet<object>();

function isFirstToHandle(delivery: unknown): boolean {
  if (typeof delivery !== "object" || delivery === null) return true;
  if (handled.has(delivery)) return false;
  handled.add(delivery);
  return true;
}

function isOwnDoing({ reason }: PublisherReadyFailure): boolean {
  if (reason !== "seat_lost") return false;
  if (isUserStopInProgress() || isModeSwitchInProgress()) {
    console.warn("[usePublisherReadyFailedHandler] Suppressing seat_lost during user-initiated stop/switch");
    return true;
  }
  if (!consumeSelfSeatReleaseGrace()) return false;
  console.warn("[usePublisherReadyFailedHandler] Suppressing delayed self-inflicted seat_lost (grace)");
  return true;
}

/** The service refuses this page's presentation: it ends here too, and the presenter learns why. */
export async function handlePublisherReadyFailed(
  failure: PublisherReadyFailure,
  { onCancel, getOwnRoomId }: PublisherReadyFailedOptions,
  delivery: unknown = failure,
): Promise<void> {
  const ownRoomId = getOwnRoomId();
  // After a stop there is no own room: the presenter knows that nothing is presented.
  if (!ownRoomId || (failure.roomId && failure.roomId !== ownRoomId)) return;
  if (!isFirstToHandle(delivery) || isOwnDoing(failure)) return;
  noteSeatLost(ownRoomId);
  const { title, body } = MESSAGES[failure.reason] ?? UNKNOWN;
  toast.warning(title, body);
  try {
    await onCancel();
  } catch (error) {
    console.error("[usePublisherReadyFailedHandler] onCancel threw:", error);
  }
}

export function usePublisherReadyFailedHandler({
  enabled = true,
  ...options
}: PublisherReadyFailedOptions & { enabled?: boolean }): void {
  const { socket, isConnected } = useWebSocket();
  const latest = useRef(options);
  latest.current = options;

  useEffect(() => {
    if (!socket || !isConnected || !enabled) return;
    return onEvents(socket, seatEvents.toPage, {
      "publisher-ready-failed": (failure, delivery) =>
        void handlePublisherReadyFailed(failure, latest.current, delivery),
    });
  }, [socket, isConnected, enabled]);
}
