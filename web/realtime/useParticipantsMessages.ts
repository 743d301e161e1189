import { useCallback, useEffect, useMemo, useState } from "react";
import { hostMeetingUserAtom } from "../stores/hostMeetingUser";
import { currentIdentityAtom, isGuestSessionPendingAtom } from "../stores/identityState";
import { useAtomGetter, useAtomValue } from "../stores/sharedStore";
import { storedWorkspaceSlugAtom } from "../stores/workspaceState";
import type { ServiceEvents } from "./events/eventTables";
import { holdEarlyEvents, meetingEventsOf } from "./meetingEvents";
import { meetingSocketQuery } from "./meetingSocketQuery";
import { useWebSocket } from "./socket";

/** The page's connection to its meeting. Any number of hooks may use it at once. */
export function useParticipantsMessages(meetingId: string | undefined) {
  const identity = useAtomValue(currentIdentityAtom);
  const hostUser = useAtomValue(hostMeetingUserAtom);
  const workspaceSlug = useAtomGetter(storedWorkspaceSlugAtom);
  const [error, setError] = useState<unknown>(null);

  // First of all effects here: the connection may stand before the next render.
  useEffect(holdEarlyEvents, []);
  const isGuestPending = useAtomValue(isGuestSessionPendingAtom);
  const isReady = Boolean(meetingId && identity && !isGuestPending);
  const query = meetingId ? meetingSocketQuery(meetingId, identity, hostUser, workspaceSlug()) : undefined;
  const { socket, isConnected } = useWebSocket(isReady, query);

  useEffect(() => {
    if (!socket) return;
    const onError = (payload: unknown) => {
      console.error("[useParticipantsMessages] Socket error:", payload);
      setError(payload);
    };
    socket.on("error", onError);
    return () => void socket.off("error", onError);
  }, [socket]);

  const sendMessage = useCallback(
    <Event extends keyof ServiceEvents>(event: Event, payload: ServiceEvents[Event]) => {
      if (socket?.connected) socket.emit(event, payload);
      else console.warn("[useParticipantsMessages] Cannot send message - not connected");
    },
    [socket],
  );

  const source = useMemo(() => meetingEventsOf(socket), [socket]);

  return { socket, isConnected, isConnecting: socket === null, error, sendMessage, ...source };
}

export type ParticipantsMessages = ReturnType<typeof useParticipantsMessages>;
