import type { Server as HttpServer } from "node:http";
import { Server, type Socket } from "socket.io";
import type * as z from "zod/mini";
import { type PageEvents, serviceEvents } from "../../../web/realtime/events/eventTables";
import { isLoopbackHost, isSameOrigin } from "../../origins";
import { bearerOf } from "../core/callerOf";
import { notifyAll } from "../core/listeners";
import { isNestedTooDeeply } from "../core/readInput";
import type { Roughness } from "../core/roughness";
import { type Caller, GUEST_COOKIE, SESSION_COOKIE, type Sessions } from "../people/sessions";
import type { Service } from "../service";
import { type RoughDelivery, roughDelivery } from "./roughDelivery";

export interface Connection {
  id: string;
  caller: Caller;
  isDesktop: boolean;
  /** The handshake's query, such as `meetingId`. */
  query: Record<string, string>;
  send<Event extends keyof PageEvents>(event: Event, payload: PageEvents[Event]): void;
  /** Drops the connection; the page reconnects. */
  drop(): void;
  /** Says farewell: the client doesn't come back by itself, so the page has to. */
  dismiss(): void;
}

type ServiceEvent = keyof typeof serviceEvents;
export type Acknowledge = (answer: unknown) => void;
type Handler = (connection: Connection, payload: unknown, acknowledge: Acknowledge) => unknown;

/** Pages say which workspace they are in. This service reads that off each request. */
const IGNORED: readonly string[] = ["set-workspace", "set-desktop-workspace"] satisfies ServiceEvent[];

// A committed drawing carries its image, about a megabyte.
const MAX_MESSAGE_BYTES = 4 * 1024 * 1024;

export type EventChannel = ReturnType<typeof openEventChannel>;

type ChannelDeps = Pick<Service, "sessions" | "recorder" | "origins"> & { roughness?: Roughness };

export function openEventChannel(http: HttpServer, { sessions, recorder, origins, roughness }: ChannelDeps) {
  const io = new Server(http, {
    path: "/api/socket.io/",
    transports: ["websocket"],
    serveClient: false,
    maxHttpBufferSize: MAX_MESSAGE_BYTES,
    // A page that has lost its network learns of it within 15 s, before its presentation ends after 30.
    pingInterval: 10_000,
    pingTimeout: 5_000,
    // Cookies go along from any page of this machine, whatever its port.
    allowRequest: ({ headers }, respond) => {
      const isApplication = !headers.origin || isSameOrigin(headers) || origins.isApplication(headers.origin);
      const isOut = headers.origin !== undefined && roughness?.isOut();
      respond(null, isLoopbackHost(headers.host) && isApplication && !isOut);
    },
  });
  const open = new Map<string, Connection>();
  const deliveries = new Map<string, RoughDelivery>();
  const handlers = new Map<string, Handler>();
  const openListeners: ((connection: Connection) => void)[] = [];
  const closeListeners: ((connection: Connection) => void)[] = [];

  io.use((socket, next) => {
    const caller = channel.isRefusing ? undefined : callerOfHandshake(sessions, socket);
    if (!caller) return next(new Error("unauthorized"));
    socket.data.caller = caller;
    next();
  });

  io.on("connection", (socket) => {
    const direct = connectionOf(socket);
    // Pages alone have an origin. Scripted presenters can't recover from trouble.
    const isRough = roughness && socket.handshake.headers.origin !== undefined;
    const rough = isRough ? roughDelivery(roughness, direct) : undefined;
    const connection = rough ? { ...direct, send: rough.send } : direct;
    if (rough) deliveries.set(socket.id, rough);
    const record = (direction: "received" | "sent") => (event: string, data: unknown) =>
      recorder.addEvent({
        at: Date.now(),
        direction,
        socketId: socket.id,
        callerId: connection.caller.id,
        event,
        data: typeof data === "function" || isNestedTooDeeply(data) ? undefined : data,
      });
    socket.onAny(record("received"));
    socket.onAnyOutgoing(record("sent"));
    for (const [event, handler] of handlers) {
      socket.on(event, (...values: unknown[]) => {
        const last = values.at(-1);
        const reply = typeof last === "function" ? (last as Acknowledge) : () => {};
        const acknowledge: Acknowledge = rough ? (answer) => rough.reply(() => reply(answer)) : reply;
        const payload = typeof values[0] === "function" ? undefined : values[0];
        if (event === "publisher-heartbeat" && rough?.isSeatUnknown()) {
          return connection.send("publisher-ready-failed", { reason: "seat_lost" });
        }
        void handler(connection, payload, acknowledge);
      });
    }
    open.set(socket.id, connection);
    socket.on("disconnect", () => {
      open.delete(socket.id);
      deliveries.delete(socket.id);
      rough?.close();
      notifyAll(closeListeners, connection);
    });
    notifyAll(openListeners, connection);
  });

  const channel = {
    /** While set, every new connection is refused. */
    isRefusing: false,
    /** A message that the event's schema refuses is dropped with a log line. */
    on<Event extends ServiceEvent>(
      event: Event,
      handler: (
        connection: Connection,
        payload: z.output<(typeof serviceEvents)[Event]>,
        acknowledge: Acknowledge,
      ) => void | Promise<void>,
    ): void {
      handlers.set(event, async (connection, input, acknowledge) => {
        const result = isNestedTooDeeply(input) ? undefined : serviceEvents[event].safeParse(input ?? {});
        if (!result?.success) {
          console.warn(
            `Dropped a broken "${event}": ${result?.error.issues[0]?.message ?? "nested too deeply"}`,
          );
          return acknowledge({ ok: false, reason: "invalid" });
        }
        try {
          await handler(connection, result.data as never, acknowledge);
        } catch (error) {
          console.error(`"${event}" failed:`, error);
          acknowledge({ ok: false, reason: "failed" });
        }
      });
    },
    /** Throws when pages can send an event that nobody here handles. */
    requireHandlers(): void {
      const missing = Object.keys(serviceEvents).filter(
        (event) => !handlers.has(event) && !IGNORED.includes(event),
      );
      if (missing.length > 0) throw new Error(`No handler for ${missing.join(", ")}`);
    },
    onOpen: (listener: (connection: Connection) => void) => void openListeners.push(listener),
    onClose: (listener: (connection: Connection) => void) => void closeListeners.push(listener),
    connections: (): Connection[] => [...open.values()],
    /** To every page of a user or guest. */
    sendTo<Event extends keyof PageEvents>(callerId: string, event: Event, payload: PageEvents[Event]): void {
      for (const connection of open.values()) {
        if (connection.caller.id === callerId) connection.send(event, payload);
      }
    },
    /** Resolves when what was sent until now has arrived. Only a rough service takes time for it. */
    settled: () => Promise.all([...deliveries.values()].map((delivery) => delivery.settled())),
    stop(): Promise<void> {
      // Pages come back to the next service: nobody is told that they have left.
      closeListeners.length = 0;
      return io.close();
    },
  };
  return channel;
}

function connectionOf(socket: Socket): Connection {
  const { EIO, transport, t, ...query } = socket.handshake.query as Record<string, string>;
  return {
    id: socket.id,
    caller: socket.data.caller as Caller,
    isDesktop: query.clientKind === "desktop",
    query,
    send: (event, payload) => void socket.emit(event as string, payload),
    drop: () => socket.conn.close(),
    dismiss: () => void socket.disconnect(true),
  };
}

function callerOfHandshake(sessions: Sessions, socket: Socket): Caller | undefined {
  const { headers, auth } = socket.handshake;
  const cookies = new Map(
    (headers.cookie ?? "").split(/;\s*/).map((pair): [string, string] => {
      const [name = "", ...value] = pair.split("=");
      return [name, value.join("=")];
    }),
  );
  return sessions.callerOf({
    bearer: typeof auth.token === "string" ? auth.token : bearerOf(headers.authorization),
    sessionCookie: cookies.get(SESSION_COOKIE),
    guestCookie: cookies.get(GUEST_COOKIE),
  });
}
