import { useCallback, useEffect, useMemo, useState } from "react";
import type { ServiceEvents } from "./events/eventTables";
import { meetingEventsOf } from "./meetingEvents";
import { useWebSocket } from "./socket";

/** The page's connection to its meeting. Any number of hooks may use it at once. */
export function useParticipantsMessages() {
  const { socket, isConnected } = useWebSocket();
  const [error, setError] = useState<unknown>(null);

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
