import { useEffect } from "react";
import { hostMeetingUserAtom } from "../stores/hostMeetingUser";
import { currentIdentityAtom, isGuestSessionPendingAtom } from "../stores/identityState";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { storedWorkspaceSlugAtom } from "../stores/workspaceState";
import { createEarlyMeetingEvents, type EventChannelSocket } from "./earlyMeetingEvents";
import { meetingSocketQuery } from "./meetingSocketQuery";
import type { EventSource } from "./onEvents";
import { ensureWebSocket, onSocketChange } from "./socket";

type Handler = (payload: unknown) => void;

const earlyEvents = createEarlyMeetingEvents();
let holders = 0;
let stopFollowing = () => {};

/**
 * Keeps what the service sends right after the meeting's connection stands for the first listener. To be called
 * before the connection opens. Returns the release function.
 */
export function holdEarlyEvents(): () => void {
  holders += 1;
  if (holders === 1) stopFollowing = onSocketChange((socket) => earlyEvents.follow(socket));
  return () => {
    holders -= 1;
    if (holders > 0) return;
    stopFollowing();
    earlyEvents.follow(null);
  };
}

/** The connection as a source of events that also hands out the early ones. */
export function meetingEventsOf(socket: EventChannelSocket | null): EventSource {
  return {
    on(event: string, handler: Handler) {
      if (socket) earlyEvents.subscribe(socket, event, handler);
    },
    off(event: string, handler?: Handler) {
      socket?.off(event, handler);
    },
  };
}

/** Opens the meeting's connection for whoever is signed in; for a guest, once the service has made their session. */
export function connectToMeeting(meetingId: string): void {
  const identity = sharedStore.get(currentIdentityAtom);
  if (!identity) return;
  if (sharedStore.get(isGuestSessionPendingAtom)) {
    const stop = sharedStore.sub(isGuestSessionPendingAtom, () => {
      stop();
      connectToMeeting(meetingId);
    });
    return;
  }
  const hostUser = sharedStore.get(hostMeetingUserAtom);
  const workspaceSlug = sharedStore.get(storedWorkspaceSlugAtom);
  ensureWebSocket(identity.id, meetingSocketQuery(meetingId, identity, hostUser, workspaceSlug));
}

/** Keeps the page connected to its meeting, whoever signs in. Mounted once, by the meeting's page. */
export function useMeetingConnection(meetingId: string | undefined): void {
  const identityId = useAtomValue(currentIdentityAtom)?.id;
  const isGuestPending = useAtomValue(isGuestSessionPendingAtom);
  // First: the connection may stand before the next render.
  useEffect(holdEarlyEvents, []);
  useEffect(() => {
    if (meetingId && identityId && !isGuestPending) connectToMeeting(meetingId);
  }, [meetingId, identityId, isGuestPending]);
}
