import { useMemo } from "react";
import { clientsVersionAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import type { JanusViewerClient } from "./janusViewerClient";
import { type LiveView, liveErrorAtom, liveRoomAtom } from "./liveView";

/** The page's connection to the live room on its stage, which opens before the interface. */
export function useJanusConnection({ removeAll }: Pick<LiveView, "removeAll">) {
  const room = useAtomValue(liveRoomAtom);
  return {
    /** By room. There is one at most. */
    clients: useMemo(() => new Map<string, JanusViewerClient>(room && [[room.roomId, room.client]]), [room]),
    error: useAtomValue(liveErrorAtom),
    clientsVersion: useAtomValue(clientsVersionAtom),
    cleanupAllClients: removeAll,
  };
}
