import { useEffect, useState } from "react";
import { useWebSocket } from "./socket";

/** A connection that is replaced, or still being opened, is no news. */
const LOST_AFTER_MS = 4_000;

/** For viewers. */
export const SERVICE_LOST_TEXTS = {
  title: "No connection to the meeting",
  body: "This page keeps trying to connect. Please check your network.",
};

/** Whether the page has been without its event channel for this long: browsers tell of few lost networks. */
export function useIsServiceLost(afterMs = LOST_AFTER_MS): boolean {
  const { socket, isConnected } = useWebSocket();
  const [isLost, setLost] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page that comes back gets a new socket, and its time
  useEffect(() => {
    setLost(false);
    if (isConnected) return;
    const timer = setTimeout(setLost, afterMs, true);
    return () => clearTimeout(timer);
  }, [socket, isConnected, afterMs]);
  return isLost;
}
