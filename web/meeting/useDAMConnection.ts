import { useMemo } from "react";
import { useAtomValue } from "../stores/sharedStore";
import { bufferedClientAtom } from "./buffered/bufferedClient";
import type { MeetingVisit } from "./meetingVisit";

/** The meeting's connection to buffered rooms. It was opened with the visit, before the first rendering. */
export function useDAMConnection({ buffered }: Pick<MeetingVisit, "buffered">) {
  const client = useAtomValue(bufferedClientAtom);
  const clients = useMemo(() => new Map(client && [[client.roomId, client]]), [client]);
  return { clients, cleanupAllClients: buffered.removeAll, recoverActiveClient: buffered.recover };
}
