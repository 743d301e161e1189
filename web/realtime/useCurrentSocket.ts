import { useSyncExternalStore } from "react";
import type { ServiceSocket } from "./serviceSocket";
import { getSocket, onSocketChange } from "./socket";

const subscribe = (onChange: () => void) => onSocketChange(() => onChange());

/** The page's connection as it is now; opens none. */
export function useCurrentSocket(): ServiceSocket | null {
  return useSyncExternalStore(subscribe, getSocket);
}
