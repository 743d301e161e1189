import { useEffect, useLayoutEffect, useMemo, useRef } from "react";
import type { PlaybackRecord } from "../../realtime/events/playback";
import type { DAMClient } from "../sync/damClient";
import { positionFromRecord } from "../sync/extrapolation";
import type { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { type DamLiveRuntime, recordForClient } from "./damLiveRuntime";

interface PlaybackRecordEchoInput {
  /** Null for a stream without a record. */
  channel: PlaybackRecordChannel | null;
  client: DAMClient;
  runtime: DamLiveRuntime | null;
}

/** Makes the engine follow the room's record. Returns what the record says now; both functions are stable. */
export function usePlaybackRecordEcho(input: PlaybackRecordEchoInput) {
  const { channel, client, runtime } = input;
  const latest = useRef(input);
  useLayoutEffect(() => {
    latest.current = input;
  });
  useEffect(() => channel?.watch(client.roomId), [channel, client]);
  useEffect(() => (channel ? runtime?.connect(channel) : undefined), [runtime, channel]);

  return useMemo(() => {
    const record = (): PlaybackRecord | null =>
      recordForClient(latest.current.channel, latest.current.client);
    return { record, playhead: () => positionFromRecord(record(), latest.current.client) };
  }, []);
}
