import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { combineEnds } from "../../lib/combineEnds";
import { serverNow } from "../../playback/sync/serverClock";
import type { ServiceEvents } from "../../realtime/events/eventTables";
import { participantEvents } from "../../realtime/events/participants";
import { playbackEvents } from "../../realtime/events/playback";
import {
  type PlaybackControlDecision,
  PlaybackControlReply,
  type PlaybackControlRequest,
  playbackControlEvents,
} from "../../realtime/events/playbackControl";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { requestReply } from "../../realtime/requestReply";
import { connectedSocket, onEachConnection } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { Avatar } from "../../ui/Avatar";
import { toast } from "../../ui/toast";
import {
  createPlaybackRequestStore,
  playbackGrantDialogRoomAtom,
  type RequestKey,
  requestKey,
} from "./playbackRequestStore";

const PLAYBACK_CONTROL_ACK_TIMEOUT_MS = 5000;

export const CONTROL_UNAVAILABLE_TEXT =
  "Control isn't available while this stream is live in another meeting";

export function requestAgeText(at: number, now = serverNow()): string {
  const minutes = Math.floor((now - at) / 60_000);
  return minutes < 1 ? "Requested just now" : `Requested ${minutes} min ago`;
}

const playbackRequestGroup = (request: RequestKey) => `playback-control-request:${requestKey(request)}`;

function closeNotices(requests: RequestKey[]): void {
  for (const request of requests) toast.dismiss(playbackRequestGroup(request));
}

/** What is sent during an outage would arrive after the user was told that it failed. */
const ask = async <Event extends keyof typeof playbackControlEvents.toService>(
  event: Event,
  body: ServiceEvents[Event] | null,
) =>
  connectedSocket() &&
  requestReply(event, body, { reply: PlaybackControlReply, timeoutMs: PLAYBACK_CONTROL_ACK_TIMEOUT_MS });

/** Both sides of asking for playback control: the viewer's request, and the admin's decision. */
export function createPlaybackControlRequests() {
  const store = createPlaybackRequestStore();
  let connection = AbortSignal.abort();

  function noteUnavailable(roomId: string): void {
    closeNotices(store.setAvailable(roomId, false));
    toast.info(CONTROL_UNAVAILABLE_TEXT);
  }

  async function requestControl(roomId: string): Promise<void> {
    store.setAsked(roomId, true);
    mixpanelService.track(MixpanelEvent.MeetingRoomRequestPlaybackControl, { roomId });
    const reply = await ask("playback-control-request", { roomId });
    if (reply?.ok) return;
    store.setAsked(roomId, false);
    if (!reply)
      toast.info("No answer from the server — your request may not have been sent", "Please ask again.");
    else if (reply.reason === "multi_meeting") noteUnavailable(roomId);
    // The end of the room's former presentation can arrive after the grant, and takes it away here only.
    else if (reply.reason === "already_allowed") await sync();
    else toast.info("Could not send your request", "Please ask again.");
  }

  async function decide(request: PlaybackControlRequest, decision: PlaybackControlDecision): Promise<void> {
    const { roomId, userId, requestId } = request;
    mixpanelService.track(
      decision === "allow"
        ? MixpanelEvent.MeetingRoomAllowPlaybackControl
        : MixpanelEvent.MeetingRoomDeclinePlaybackControl,
      { roomId },
    );
    store.removeRequest(request);
    closeNotices([request]);
    const reply = await ask("playback-control-decision", { roomId, userId, requestId, decision });
    if (reply?.ok || reply?.reason === "already_handled") return;
    if (reply?.reason === "stream_gone") toast.info("That stream ended before you answered");
    else if (reply?.reason === "multi_meeting") noteUnavailable(roomId);
    else if (store.addRequest(request))
      toast.info(
        "Could not answer that request",
        "It is still in the list of participants. Please try again.",
      );
  }

  function showRequest(request: PlaybackControlRequest): void {
    if (!store.addRequest(request)) return;
    const { userId, userName, publisherName, at } = request;
    toast.action(`${userName} wants to use playback${publisherName ? ` in ${publisherName}'s stream` : ""}`, {
      group: playbackRequestGroup(request),
      leading: <Avatar name={userName || "U"} colorKey={userId} />,
      message: `Participant · ${requestAgeText(at)}`,
      actions: [
        { label: "Decline", onClick: () => void decide(request, "decline") },
        { label: "Allow", primary: true, onClick: () => void decide(request, "allow") },
      ],
    });
  }

  async function sync(): Promise<void> {
    const askedOn = connection;
    const reply = await ask("playback-control-sync", null);
    if (reply?.ok && !askedOn.aborted) store.applySync(reply.pending, reply.granted, reply.unavailable);
  }

  /** Follows the service's events and syncs after every connect. Returns the function that stops it. */
  function follow(getActiveRoomId: () => string | undefined): () => void {
    const isOwn = (id: string) => id === sharedStore.get(currentUserIdAtom);
    const clearRoom = ({ roomId }: { roomId: string }) => closeNotices(store.clearRoom(roomId));

    return combineEnds(
      hear(playbackControlEvents, {
        "playback-control-request": showRequest,
        "playback-control-request-resolved": (resolution) => {
          const { roomId, userId, decision } = resolution;
          if (!store.resolveRequest(resolution)) return;
          closeNotices([resolution]);
          if (!isOwn(userId)) return;
          store.setAsked(roomId, false);
          if (decision === "decline") return toast.info("Admin declined your request");
          store.setGranted(roomId);
          if (roomId === getActiveRoomId()) sharedStore.set(playbackGrantDialogRoomAtom, roomId);
        },
        "playback-control-availability": ({ roomId, available }) =>
          closeNotices(store.setAvailable(roomId, available)),
      }),
      hear(streamEvents, { "stream-stopped": clearRoom }),
      hear(playbackEvents, { "playback-record-removed": clearRoom }),
      hear(participantEvents, {
        "permissions-update": ({ publishers = [], viewers = [] }) => {
          const own = [...publishers, ...viewers].find(({ id }) => isOwn(id));
          // A new admin wasn't told of the requests that wait already.
          if (own && (own.permissionRole === "admin" || store.hasAnyGrant())) void sync();
        },
      }),
      onEachConnection(({ signal }) => {
        connection = signal;
        // The decision may have been missed, and is not repeated. A viewer who asks again replaces the request.
        store.forgetAsked();
        void sync();
      }),
    );
  }

  return { requestControl, decide, follow };
}

export function clearPlaybackRequests(): void {
  closeNotices(createPlaybackRequestStore().clearAll());
}
