import { useSyncExternalStore } from "react";
import type { Socket } from "socket.io-client";
import { getSocket, onSocketChange } from "./socket";

const subscribe = (onChange: () => void) => onSocketChange(() => onChange());

/** The page's connection as it is now; opens none. */
export function useCurrentSocket(): Socket | null {
  return useSyncExternalStore(subscribe, getSocket);
}
