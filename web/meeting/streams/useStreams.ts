import { useAtomValue } from "../../stores/sharedStore";
import type { StreamsConnection } from "./streamsConnection";
import { streamListAtom } from "./streamsState";

/** Asks for rooms over the meeting's connection, whose pending requests all parts of the page share. */
const useStreamWatchOrchestration = ({ watchStream }: StreamsConnection) => ({ watchStream });

/** The meeting's presentations. The connection that keeps them current opens before the interface. */
export function useStreams(connection: StreamsConnection) {
  const { streams, isLoading, videoRooms, watermarks } = useAtomValue(streamListAtom);
  const { watchStream } = useStreamWatchOrchestration(connection);
  const { getVideoRoom, removeStream } = connection;
  return { streams, isLoading, watchStream, getVideoRoom, videoRooms, removeStream, watermarks };
}
