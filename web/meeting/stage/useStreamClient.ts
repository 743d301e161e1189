import { useCallback, useSyncExternalStore } from "react";
import type { StreamRecord } from "../../stores/streamRecord";
import { StreamMode } from "../../stores/vocabulary";

type RecordEvent = "streamUpdated" | "disconnected";

interface RecordHolder {
  getStream(): StreamRecord | null;
  on(event: RecordEvent, listener: () => void): unknown;
  off(event: RecordEvent, listener: () => void): unknown;
}

const EMPTY_STREAM: StreamRecord = { id: null, mediaStream: null, hasVideo: false, hasAudio: false };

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
  const stream = useSyncExternalStore(subscribe, () => client?.getStream() ?? null);
  const streamType = stream?.type ?? StreamMode.WebRTC;
  return { stream, streamState: stream ?? EMPTY_STREAM, streamType, isDAM: streamType === StreamMode.DAM };
}
