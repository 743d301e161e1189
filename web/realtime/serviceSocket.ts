import type { Socket } from "socket.io-client";
import type { ServiceEvents } from "./events/eventTables";

type Acknowledge = (reply: unknown) => void;

/** Sends only what the event tables describe. */
export interface EventSender {
  readonly connected: boolean;
  /** It has no payload. */
  emit(event: "get-stream-viewer-counts"): unknown;
  emit<Event extends keyof ServiceEvents>(
    event: Event,
    payload: ServiceEvents[Event],
    acknowledge?: Acknowledge,
  ): unknown;
  /** It has no payload. */
  emit(event: "register-popup"): unknown;
}

/** The page's connection to the service. `hear` receives. */
export type ServiceSocket = Omit<Socket, "emit"> & EventSender;
