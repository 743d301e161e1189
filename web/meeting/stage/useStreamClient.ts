import { useCallback, useSyncExternalStore } from "react";
import type { StreamRecord } from "../../stores/streamRecord";

type RecordEvent = "streamUpdated" | "disconnected";

interface RecordHolder {
  getStream(): StreamRecord | null;
  on(event: RecordEvent, listener: () => void): unknown;
  off(event: RecordEvent, listener: () => void): unknown;
}

/** The client's record is another object after every change. */
export function useStreamClient(client: RecordHolder | null) {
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
