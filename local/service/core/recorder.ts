import type { IncomingHttpHeaders } from "node:http";

export interface RecordedRequest {
  at: number;
  method: string;
  path: string;
  query: Record<string, unknown>;
  headers: IncomingHttpHeaders;
  body?: unknown;
  /** Absent until the response has left. */
  status?: number;
}

export interface RecordedEvent {
  at: number;
  direction: "received" | "sent";
  socketId: string;
  /** The user's or the guest's id. */
  callerId: string;
  event: string;
  data: unknown;
}

const KEPT = 5_000;

/** The latest requests and events, for people and scenarios that ask what the page really sent. */
export class Recorder {
  readonly requests: RecordedRequest[] = [];
  readonly events: RecordedEvent[] = [];

  addRequest(request: RecordedRequest) {
    keep(this.requests, request);
  }

  addEvent(event: RecordedEvent) {
    keep(this.events, event);
  }

  clear() {
    this.requests.length = 0;
    this.events.length = 0;
  }
}

function keep<Item>(list: Item[], item: Item) {
  list.push(item);
  if (list.length > KEPT) list.splice(0, list.length - KEPT);
}
