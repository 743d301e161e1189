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
  const { isConnected } = useWebSocket();
  const [isLost, setLost] = useState(false);
  useEffect(() => {
    if (isConnected) return setLost(false);
    const timer = setTimeout(setLost, afterMs, true);
    return () => clearTimeout(timer);
  }, [isConnected, afterMs]);
  return isLost;
}
