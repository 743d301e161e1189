import { useEffect, useState } from "react";
import type * as z from "zod/mini";
import { drawingEvents } from "./events/drawing";
import { participantEvents } from "./events/participants";
import { pinEvents } from "./events/pin";
import { playbackEvents } from "./events/playback";
import { playbackControlEvents } from "./events/playbackControl";
import { publisherEvents } from "./events/publisher";
import { streamEvents } from "./events/streams";
import { hear } from "./hear";
import { connectedMeetingId, sendMessage, useCurrentSocket, useWebSocket } from "./socket";

/** What a meeting's page is told. All of these schemas are loaded with it. */
const meetingEvents = {
  toPage: {
    ...drawingEvents.toPage,
    ...participantEvents.toPage,
    ...pinEvents.toPage,
    ...playbackEvents.toPage,
    ...playbackControlEvents.toPage,
    ...publisherEvents.toPage,
    ...streamEvents.toPage,
  },
};

type MeetingEvents = typeof meetingEvents.toPage;
export type MeetingEvent<Event extends keyof MeetingEvents> = z.output<MeetingEvents[Event]>;
type Handler<Event extends keyof MeetingEvents> = (payload: MeetingEvent<Event>) => void;

/** By event, how each handler ends. */
const endsOf = new Map<string, Map<unknown, () => void>>();

function on<Event extends keyof MeetingEvents>(event: Event, handler: Handler<Event>): void {
  off(event, handler);
  const ends = endsOf.get(event) ?? new Map();
  endsOf.set(event, ends.set(handler, hear(meetingEvents, { [event]: handler })));
}

/** Without a handler, it ends all that `on` was given for the event. */
function off<Event extends keyof MeetingEvents>(event: Event, handler?: Handler<Event>): void {
  const ends = endsOf.get(event);
  for (const [held, end] of ends ?? []) {
    if (handler && held !== handler) continue;
    end();
    ends?.delete(held);
  }
}

/** What the service has last reported as an error. */
function useLastError(): unknown {
  const socket = useCurrentSocket();
  const [error, setError] = useState<unknown>(null);
  useEffect(() => {
    const take = (reported: unknown) => setError(() => reported);
    socket?.on("error", take);
    return () => void socket?.off("error", take);
  }, [socket]);
  return error;
}

/** The event channel of a meeting, for its components. They share one connection, which the page opens. */
export function useParticipantsMessages(meetingId: string | undefined) {
  const { socket, isConnected } = useWebSocket();
  return {
    socket,
    /** False while the page still has the connection of another meeting. */
    isConnected: isConnected && connectedMeetingId() === meetingId,
    isConnecting: socket === null,
    error: useLastError(),
    sendMessage,
    on,
    off,
  };
}
