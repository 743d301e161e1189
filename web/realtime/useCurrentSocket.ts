import { useSyncExternalStore } from "react";
import type { ServiceSocket } from "./serviceSocket";
import { getSocket, onSocketChange } from "./socket";

const subscribe = (onChange: () => void) => onSocketChange(() => onChange());

/** The page's socket; opens none. Changes only when the socket is replaced, not when it connects or disconnects. */
export function useCurrentSocket(): ServiceSocket | null {
  return useSyncExternalStore(subscribe, getSocket);
}
