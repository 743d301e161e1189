import { useEffect, useState } from "react";
import { useWebSocket } from "../../realtime/socket";

export const SERVICE_LOST_TEXTS = {
  title: "No connection to the meeting",
  body: "This page keeps trying to connect. Please check your network.",
};

export function useIsServiceLost(afterMs: number): boolean {
  const { isConnected } = useWebSocket();
  const [isLost, setLost] = useState(false);
  useEffect(() => {
    if (isConnected) return setLost(false);
    const timer = setTimeout(setLost, afterMs, true);
    return () => clearTimeout(timer);
  }, [isConnected, afterMs]);
  return isLost;
}
