import { useCallback, useSyncExternalStore } from "react";
import type { JanusViewerClient } from "../live/janusViewerClient";

/** The client's record is another object after every change. */
export function useStreamRecord(client: JanusViewerClient | null) {
  const subscribe = useCallback(
    (onChange: () => void) => {
      client?.on("streamUpdated", onChange);
      client?.on("disconnected", onChange);
      return () => {
        client?.off("streamUpdated", onChange);
        client?.off("disconnected", onChange);
      };
    },
    [client],
  );
  return useSyncExternalStore(subscribe, () => client?.getStream() ?? null);
}
