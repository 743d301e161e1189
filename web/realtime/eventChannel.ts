import { backoffMs, spreadMs } from "../lib/backoff";
import type { ServiceSocket } from "./serviceSocket";

export type ChannelQuery = Record<string, string>;
export type ChannelListener = (socket: ServiceSocket | null) => void;

/** One connection to the service. The next one has another id, also when the same socket opens it. */
export interface ChannelConnection {
  id: string;
  /** Whether the service may have sent something since the listener subscribed that never arrived. */
  missed: boolean;
  /** Aborted when the connection or the subscription ends. */
  signal: AbortSignal;
}

export interface EventChannelOptions {
  /** Makes a configured socket that has not connected yet. */
  createSocket: (query?: ChannelQuery) => ServiceSocket;
  subscribeToTicks: (listener: () => void) => () => void;
  /** From 0 to 1. */
  random?: () => number;
}

/** Grow like the client's own waits between attempts. */
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 5000;
/** A service that is not ready yet can accept a connection and dismiss it at once. */
const LASTING_MS = 10_000;
/**
 * When the page's first connection comes this soon after a listener has subscribed, the listener has missed nothing.
 * Later, what it has loaded meanwhile may be outdated.
 */
const PROMPT_MS = 2_000;

const meetingOf = (query?: ChannelQuery) =>
  typeof query?.meetingId === "string" ? query.meetingId : undefined;

interface Connection {
  socket: ServiceSocket;
  userId: string;
  query: ChannelQuery | undefined;
}

/** The page's one connection to the event channel: for one person, and at most one meeting. */
export function createEventChannel(options: EventChannelOptions) {
  const { createSocket, subscribeToTicks, random = Math.random } = options;
  const listeners = new Set<ChannelListener>();
  const refusalListeners = new Set<() => void>();
  let current: Connection | null = null;
  let isConnected = false;
  /** How often the page has been connected, over all sockets. */
  let connections = 0;
  let heardAt = 0;
  let endLiveness = () => {};
  let retry: ReturnType<typeof setTimeout> | undefined;

  function tell(listener: ChannelListener): void {
    try {
      listener(current?.socket ?? null);
    } catch (error) {
      console.error("[useWebSocket] A listener failed:", error);
    }
  }

  function changed(connected: boolean): void {
    isConnected = connected;
    for (const listener of [...listeners]) if (listeners.has(listener)) tell(listener);
  }

  function onChange(listener: ChannelListener): () => void {
    listeners.add(listener);
    tell(listener);
    return () => void listeners.delete(listener);
  }

  function follow(socket: ServiceSocket): void {
    let connects = 0;
    let connectedAt = 0;
    let refusals = 0;
    /** The client retries after a lost connection, but never after a refused or dismissed one. */
    const connectLater = () => {
      refusals += 1;
      clearTimeout(retry);
      const waitMs = spreadMs(backoffMs(refusals, FIRST_RETRY_MS, LONGEST_RETRY_MS), random());
      retry = setTimeout(() => socket.connect(), waitMs);
      for (const listener of refusalListeners) listener();
    };
    const noteHeard = () => {
      heardAt = Date.now();
    };
    socket.io.on("ping", noteHeard);
    socket.on("connect", () => {
      noteHeard();
      connects += 1;
      connections += 1;
      connectedAt = performance.now();
      if (connects > 1) console.warn("[useWebSocket] reconnected");
      changed(true);
    });
    socket.on("disconnect", (reason) => {
      // The desktop app's log has only warnings and errors.
      console.warn(`[useWebSocket] disconnected: ${reason}`);
      if (performance.now() - connectedAt >= LASTING_MS) refusals = 0;
      if (reason === "io server disconnect") connectLater();
      changed(false);
    });
    socket.on("connect_error", (error) => {
      console.error("[useWebSocket] Connection Error:", error);
      if (!socket.active) connectLater();
      changed(false);
    });
  }

  function connect(userId: string, query?: ChannelQuery): void {
    if (current) return;
    const socket = createSocket(query);
    current = { socket, userId, query };
    follow(socket);
    socket.connect();
    endLiveness = subscribeToTicks(() => {
      if (socket.connected) closeIfPingExpired(socket);
    });
    // Before it opens, so that listeners don't miss the service's first events.
    changed(false);
  }

  function disconnect(): void {
    if (!current) return;
    const { socket } = current;
    current = null;
    clearTimeout(retry);
    socket.io.reconnection(false);
    socket.disconnect();
    endLiveness();
    changed(false);
  }

  return {
    disconnect,

    /** Keeps a connection that serves this person and meeting, and replaces any other. */
    ensure(userId: string, query?: ChannelQuery): void {
      const meeting = meetingOf(query);
      const servesOther = current && current.userId !== userId;
      const servesOtherMeeting = current && meeting !== undefined && meetingOf(current.query) !== meeting;
      if (servesOther || servesOtherMeeting) disconnect();
      connect(userId, query);
    },

    isConnected: () => isConnected,
    /**
     * When the service last showed that the page is connected, in this computer's time. A connection can die in silence:
     * what is sent afterwards arrives nowhere.
     */
    heardAt: () => heardAt,
    socket: () => current?.socket ?? null,
    userId: () => current?.userId ?? null,
    query: () => current?.query,

    onChange,
    onRefusal(listener: () => void): () => void {
      refusalListeners.add(listener);
      return () => void refusalListeners.delete(listener);
    },

    /** Calls the listener once for each connection, the present one included. Returns the unsubscribe function. */
    onEachConnection(listener: (connection: ChannelConnection) => void): () => void {
      const subscribedAt = performance.now();
      const hadConnection = connections > 0;
      let isSubscribing = true;
      let told = 0;
      let ending = new AbortController();
      const stop = onChange((socket) => {
        const number = isConnected ? connections : 0;
        if (number === told) return;
        told = number;
        ending.abort();
        if (!number) return;
        ending = new AbortController();
        const isPrompt = !hadConnection && number === 1 && performance.now() - subscribedAt <= PROMPT_MS;
        listener({
          id: socket?.id ?? "",
          missed: !isSubscribing && !isPrompt,
          signal: ending.signal,
        });
      });
      isSubscribing = false;
      return () => {
        stop();
        ending.abort();
      };
    },
  };
}

/** In a background tab the client's own timer comes late; its private check does the same when it is called. */
function closeIfPingExpired(socket: ServiceSocket): void {
  const engine = socket.io.engine as unknown as { _hasPingExpired?: () => boolean } | undefined;
  if (typeof engine?._hasPingExpired === "function") engine._hasPingExpired();
}
