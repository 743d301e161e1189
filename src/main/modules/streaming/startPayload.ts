import type { IceServer } from "../../../shared/desktopApi";
import type { GaFilterPayload } from "./publisherIceFilter";

export interface StartRequest {
  /** Empty when the page names none. */
  janusUrl: string;
  /** Undefined when the page names none. */
  roomId: string | undefined;
  pin: string | undefined;
  userId: string | undefined;
  displayName: string | undefined;
  iceServers: IceServer[];
  gaFilter: GaFilterPayload | undefined;
}

type Payload = Record<string, unknown>;

const asRecord = (value: unknown): Payload =>
  typeof value === "object" && value !== null ? (value as Payload) : {};

/** Reads what a page of any version sends: flat keys with a dot, a nested record, plain keys. */
export function readStartPayload(payload: unknown): StartRequest {
  const plain = asRecord(payload);
  const nested = asRecord(plain.streaming);
  const first = (...values: unknown[]): string | undefined => {
    const value = values.find(Boolean);
    return value === undefined ? undefined : String(value);
  };
  return {
    janusUrl: first(plain["streaming.janusUrl"], nested.janusUrl, plain.janusUrl) ?? "",
    roomId: first(plain["streaming.roomId"], plain.roomId),
    pin: first(plain["streaming.pin"], nested.pin, plain.pin),
    userId: first(plain["streaming.userId"], plain["streaming.displayName"], plain.userId),
    displayName: first(plain.displayName),
    iceServers: Array.isArray(plain.iceServer) ? plain.iceServer : [],
    gaFilter: plain.gaFilter ? asRecord(plain.gaFilter) : undefined,
  };
}
