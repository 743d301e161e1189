import { useEffect, useRef, useState, useSyncExternalStore } from "react";
import { io, type ManagerOptions, type SocketOptions } from "socket.io-client";
import { isMeetOnSafari } from "../api/requestPlatform";
import { clientHeaders } from "../platform/clientHeaders";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { isMeetingPath } from "../platform/routePaths";
import { getSessionBearer } from "../platform/sessionBearer";
import { heldRoomAtom } from "../stores/activityState";
import { currentIdentityAtom, isGuestSessionPendingAtom } from "../stores/identityState";
import { NEW_NODE_MS } from "../stores/serviceDelays";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { provideSocketId } from "../stores/socketIdentity";
import {
  type ChannelConnection,
  type ChannelListener,
  type ChannelQuery,
  createEventChannel,
} from "./eventChannel";
import type { ServiceEvents } from "./events/eventTables";
import { deliver, forgetUnheard } from "./hear";
import { backgroundHeartbeat } from "./heartbeat";
import { watchPageUnload } from "./pageUnload";
import type { ServiceSocket } from "./serviceSocket";

function handshakeIdentity(): Record<string, string> {
  const headers = clientHeaders();
  const desktopVersion = headers["x-tessavon-desktop-version"];
  const token = isMeetOnSafari() ? getSessionBearer() : null;
  return {
    client: headers["x-tessavon-client"] ?? "web",
    build: headers["x-tessavon-build"] ?? "",
    ...(desktopVersion && { desktopVersion }),
    ...(token && { token }),
  };
}

/** An attempt that began during an outage would hang for longer than the presenter's seat is kept. */
const QUICK_ATTEMPT_MS = 5_000;
const QUICK_ATTEMPTS = 4;
/** For slow networks. */
const SLOW_ATTEMPT_MS = 20_000;

/** How each connection of the page is opened. */
type SocketHandshake = Partial<ManagerOptions & SocketOptions>;

function createSocket(query?: ChannelQuery): ServiceSocket {
  const inShell = getDesktopBridge() !== undefined;
  const handshake: SocketHandshake = {
    path: "/api/socket.io/",
    transports: ["websocket"],
    autoConnect: false,
    withCredentials: true,
    reconnection: true,
    reconnectionDelay: 1000,
    reconnectionDelayMax: 5000,
    timeout: QUICK_ATTEMPT_MS,
    forceNew: true,
    // Asked for at every attempt, so that a reconnection sends the bearer that holds by then.
    auth: (answer) => answer(handshakeIdentity()),
    ...((query || inShell) && { query: { ...query, ...(inShell && { clientKind: "desktop" }) } }),
  };
  const socket = io(window.location.origin, handshake) as ServiceSocket;
  socket.io.on("reconnect_attempt", (attempt) =>
    socket.io.timeout(attempt > QUICK_ATTEMPTS ? SLOW_ATTEMPT_MS : QUICK_ATTEMPT_MS),
  );
  socket.onAny(deliver);
  socket.on("disconnect", forgetUnheard);
  socket.on("error", (error: unknown) => console.error("[useParticipantsMessages] Socket error:", error));
  return socket;
}

const channel = createEventChannel({
  createSocket,
  subscribeToTicks: (listener) => backgroundHeartbeat.subscribe(listener),
});
provideSocketId(() => channel.socket()?.id);

let isRelaying = false;

/**
 * The desktop process has no connection of its own. What it sends while this one is down is lost. It announces each
 * selected source without a room, and the service applies that to whatever the account presents. So nothing is passed on
 * unless the engine presents: it could change another page's presentation.
 */
function relayDesktopEvents(): void {
  const subscribe = getDesktopBridge()?.onWebSocketSend;
  if (isRelaying || !subscribe) return;
  isRelaying = true;
  const relay = <Event extends keyof ServiceEvents>(message: {
    event: Event;
    data: ServiceEvents[Event];
  }) => {
    const isPresented = sharedStore.get(heldRoomAtom)?.pipeline === "engine";
    if (message?.event && isPresented) connectedSocket()?.emit(message.event, message.data);
  };
  subscribe(relay);
}

let resume: (() => void) | null = null;

const unload = watchPageUnload({
  onLeave() {
    const socketUser = channel.userId();
    const query = channel.query();
    if (!socketUser) return;
    disconnectWebSocket();
    resume = () => connectWebSocket(socketUser, query);
  },
  onReturn: () => resume?.(),
});

export const isPageUnloading = unload.isUnloading;

export function connectWebSocket(userId: string, query?: ChannelQuery): void {
  if (!channel.socket()) ensureWebSocket(userId, query);
}

/** Keeps a connection that serves this person and meeting, and replaces any other. */
export function ensureWebSocket(userId: string, query?: ChannelQuery): void {
  resume = null;
  relayDesktopEvents();
  channel.ensure(userId, query);
}

export function disconnectWebSocket(): void {
  resume = null;
  channel.disconnect();
}

/** For a connection that may have died in silence. The client opens it again by itself. */
export function renewWebSocket(): void {
  const socket = channel.socket();
  // An engine that is closed while it opens is given up only after some seconds.
  if (socket?.connected) socket.io.engine.close();
}

export const getSocket = (): ServiceSocket | null => channel.socket();
/** Null while disconnected. For events that must not arrive late: Socket.IO buffers what is emitted meanwhile. */
export const connectedSocket = (): ServiceSocket | null => {
  const socket = channel.socket();
  return socket?.connected ? socket : null;
};

/** Drops what can't be sent now. */
export function sendMessage<Event extends keyof ServiceEvents>(
  event: Event,
  data: ServiceEvents[Event],
): void {
  const socket = connectedSocket();
  if (socket) socket.emit(event, data);
  else console.warn("[useParticipantsMessages] Cannot send message - not connected");
}

/** The meeting whose page this is. */
export const connectedMeetingId = (): string | undefined => channel.query()?.meetingId;
/** When the service last showed that the page is connected, in this computer's time. */
export const serviceHeardAt = (): number => channel.heardAt();
export const getSocketId = (): string | null => channel.socket()?.id ?? null;
export const getSocketUserId = (): string | null => channel.userId();

/**
 * Calls the listener once for each connection to the service, the present one included. `missed` tells whether it has
 * to catch up, so a listener loads its data after it has subscribed. Subscribe once for the page or component, not for
 * each socket. Returns the unsubscribe function.
 */
export function onEachConnection(listener: (connection: ChannelConnection) => void): () => void {
  return channel.onEachConnection(listener);
}

/**
 * Calls back when the node of a new connection knows most presentations, and when it knows all: the lists of one that has
 * just started can lack what is on air. Returns the unsubscribe function.
 */
export function onNodeSettled(requestList: () => void): () => void {
  return onEachConnection(({ signal }) => {
    for (const delayMs of [NEW_NODE_MS / 2, NEW_NODE_MS]) {
      const timer = setTimeout(requestList, delayMs);
      signal.addEventListener("abort", () => clearTimeout(timer));
    }
  });
}

/** After an outage all pages of the service come back together. */
const CATCH_UP_SPREAD_MS = 2_000;

/**
 * Calls back whenever events may have been missed, for what is then read anew by REST. Also the moment to repeat what
 * was refused: without the event channel the service takes a viewer for absent, and gives no media cookie and no scene
 * key. Returns the unsubscribe function.
 */
export function onMissedEvents(catchUp: (signal: AbortSignal) => void): () => void {
  return onEachConnection(({ missed, signal }) => {
    if (!missed) return;
    const timer = setTimeout(() => catchUp(signal), Math.random() * CATCH_UP_SPREAD_MS);
    signal.addEventListener("abort", () => clearTimeout(timer));
  });
}

/**
 * Calls back when the service has ended the connection or refuses a new one, as it does with somebody who has signed out
 * elsewhere. Returns the unsubscribe function.
 */
export const onRefusal = (listener: () => void): (() => void) => channel.onRefusal(listener);

export interface WebSocketState {
  socket: ServiceSocket | null;
  isConnected: boolean;
}

/** Calls the listener at once and after every change. @public */
export const onSocketChange = (listener: ChannelListener): (() => void) => channel.onChange(listener);

/** The page's socket, for components that need nothing else. Opens none. */
export const useCurrentSocket = (): ServiceSocket | null => useSyncExternalStore(onSocketChange, getSocket);

/**
 * The page's connection, opened for whoever is signed in. Several components share it: who names no meeting takes any.
 * Leaving the page does not disconnect. While it is not enabled, what it last returned stays.
 */
export function useWebSocket(enabled = true, query?: ChannelQuery): WebSocketState {
  const identityId = useAtomValue(currentIdentityAtom)?.id;
  const isGuestPending = useAtomValue(isGuestSessionPendingAtom);
  const [socket, setSocket] = useState(getSocket);
  const [isConnected, setConnected] = useState(channel.isConnected);
  const latestQuery = useRef(query);
  latestQuery.current = query;
  const meetingId = query?.meetingId;
  useEffect(() => {
    if (!enabled || !identityId) return;
    // A meeting's page opens its own, for its meeting, and closes it while nobody is looking.
    const isOpener = meetingId !== undefined || !isMeetingPath(window.location.pathname);
    if (isOpener && !isGuestPending) ensureWebSocket(identityId, latestQuery.current);
    return onSocketChange((current) => {
      setSocket(current);
      setConnected(channel.isConnected());
    });
  }, [enabled, identityId, isGuestPending, meetingId]);
  return { socket, isConnected };
}
